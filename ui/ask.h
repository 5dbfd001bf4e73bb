// The only ways to a message box, a file dialog and a colour dialog. Tests install the answers; main thread only.
#pragma once
#include <QString>
#include <QStringList>
#include <deque>
#include <optional>
#include <vector>

#include "platform/types.h"

class QWidget;

namespace ui {

enum class Ask {
  Plain,  // these four have OK alone
  Information,
  Warning,
  Error,
  OkCancel,
  YesNo,
  NoYes,  // Yes and No, No is the default
  YesNoCancel,
};
enum class Answer { Ok = 1, Cancel = 2, Yes = 6, No = 7 };
// Closing the box answers Cancel, or No where there is no Cancel. The text is shown as it is, never as markup.
// names: own texts for the buttons, the first ones in the order of the kind's name.
Answer ask(QWidget* parent, const QString& text, Ask kind = Ask::Warning, const QStringList& names = {});

struct FileQuestion {
  enum Kind { Open, OpenSeveral, Save, Folder } kind = Open;
  QString filter = {};         // "FITS|*.fit;*.fits|All files|*.*||"
  int filter_index = 0;        // chosen first
  QString start = {};          // a folder, or a path whose name is proposed; empty: the folder used last
  QString title = {};          // empty: the dialog's own
  QWidget* options = nullptr;  // own choices below the names; belongs to the caller, also afterwards
};
struct FileAnswer {
  QStringList paths;  // absolute; empty: cancelled
  int filter_index = 0;
  explicit operator bool() const { return !paths.isEmpty(); }
  QString path() const { return paths.value(0); }
};
// Save: a name that has no filter's extension gets that of the chosen one; replacing a file has been confirmed.
FileAnswer choose_file(QWidget* parent, const FileQuestion& question);
QString file_folder();  // where it begins with a bare name
// The folder used last, which the application keeps from one session to the next.
QString last_folder();
void set_last_folder(const QString& path);

std::optional<ColorRef> choose_color(QWidget* parent, ColorRef initial);

// "name|*.a;*.b|other|*.*||" as Qt wants it: {"name (*.a *.b)", "other (*)"}.
QStringList qt_filters(const QString& filter);

// For tests: while one exists, nothing opens, and the answers come from here in order. Without an answer left, a box
// answers as if it was closed (OK where that is all it has), and the others are cancelled.
class Answers {
 public:
  Answers();
  ~Answers();
  Answers(const Answers&) = delete;
  Answers& operator=(const Answers&) = delete;

  std::deque<Answer> boxes;
  std::deque<FileAnswer> files;
  std::deque<ColorRef> colors;

  QStringList asked;  // texts of all boxes so far
  std::vector<FileQuestion> file_questions;

 private:
  Answers* former_;
};

}  // namespace ui
