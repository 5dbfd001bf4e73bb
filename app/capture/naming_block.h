// The choices that all dialogs of captured files share: where they go, what they are called, and a sample of both.
#pragma once
#include <QTimer>
#include <functional>

#include "app/base/capture_names.h"
#include "ui/form.h"

class QComboBox;
class QLineEdit;

// Base folder of time-lapses, trigger sequences and saved batches, by mode.
QString capture_folder();

QString capture_bits_text();  // what the formats of captures hold, with the present camera

class NamingBlock : public ui::Form {
 public:
  using Next = std::function<QString(const NamingChoices&)>;  // gives the sample
  // types: as list_writable_formats() gives them. The one of the extension is chosen, else the first.
  NamingBlock(const NamingChoices&, const QStringList& types, Next, QWidget* parent);
  // Of time-lapses and sequences. Begins with the user's choices for capture_folder(), and tells what a camera's
  // formats hold; raw has one file type.
  static NamingBlock* of_captures(bool raw, QWidget* parent);

  // For OK and Apply: false, and the user has been told, when the folder can't be one.
  bool check();
  NamingChoices choices() const;  // trimmed, the extension alone
  // Name format, prefix and type are the same for all captured images; that of raw ones is never theirs.
  void set_shared_naming() const;
  void set_capture_folder() const;  // that too, and the folder with its scheme becomes capture_folder()

 private:
  void show_sample();
  Next next_;
  QTimer changed_;
  bool raw_ = false;
  QLineEdit *folder_, *prefix_, *sample_;
  QComboBox *subdir_, *name_format_, *type_;
};
