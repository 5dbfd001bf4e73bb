// The controls that all dialogs for captured files have in common: folder and names, with a sample path.
#pragma once
#include "app/base/capture_names.h"
#include "ui/form.h"

class QComboBox;
class QLineEdit;

// Returns the base folder of time-lapses, trigger sequences and saved batches. Microscope mode and astronomy mode have
// a folder each.
QString capture_folder();

class NamingBlock : public ui::Form {
 public:
  // `types` are entries of list_writable_formats(). The entry with the extension in NamingChoices is selected, or else
  // the first one.
  NamingBlock(const NamingChoices&, const QStringList& types, QWidget* parent);
  // Returns a block for captured images. It shows the folder capture_folder() and the stored choices for names. For raw
  // captures there is only one file type.
  static NamingBlock* of_captures(bool raw, QWidget* parent);

  // Call this before OK or Apply takes the choices. If the folder's path is invalid, tells the user and returns false.
  bool check();
  // Returns the user's choices with trimmed texts; for the type "png (...)", `extension` is "png".
  NamingChoices choices() const;
  // Stores name format, prefix and type, which all captured images have in common. The type of raw captures isn't
  // stored.
  void set_shared_naming() const;
  // Stores the same settings as set_shared_naming(), and also the chosen folder and the choice of sub-folders for
  // captures.
  void set_capture_folder() const;

 private:
  void show_sample();
  bool raw_ = false;
  QLineEdit *folder_, *prefix_, *sample_;
  QComboBox *subdir_, *name_format_, *type_;
};
