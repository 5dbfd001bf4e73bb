// The choices that all dialogs of captured files share: where they go, what they are called, and a sample of both.
#pragma once
#include "app/base/capture_names.h"
#include "ui/form.h"

class QComboBox;
class QLineEdit;

// Base folder of time-lapses, trigger sequences and saved batches, by mode.
QString capture_folder();

class NamingBlock : public ui::Form {
 public:
  // types: as list_writable_formats() gives them. The one of the extension is chosen, else the first.
  NamingBlock(const NamingChoices&, const QStringList& types, QWidget* parent);
  // Begins with the user's choices for capture_folder(); raw has one file type.
  static NamingBlock* of_captures(bool raw, QWidget* parent);

  // For OK and Apply: false, and the user has been told, when the folder can't be one.
  bool check();
  NamingChoices choices() const;  // trimmed, the extension alone
  // Name format, prefix and type are the same for all captured images; that of raw ones is never theirs.
  void set_shared_naming() const;
  void set_capture_folder() const;  // that too, and the folder with its scheme becomes capture_folder()

 private:
  void show_sample();
  bool raw_ = false;
  QLineEdit *folder_, *prefix_, *sample_;
  QComboBox *subdir_, *name_format_, *type_;
};
