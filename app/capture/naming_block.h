// The choices that all dialogs of captured files share: where they go, what they are called, and a sample of both.
#pragma once
#include "ui/form.h"

struct NamingChoices {
  QString folder;  // base folder
  int subdir = 0;  // scheme of subfolder_scheme_texts()
  int name_format = 4;
  QString prefix, extension;
};

class NamingBlock : public ui::Form {
  Q_OBJECT
 public:
  // types: as list_writable_formats() gives them. The one of the extension is chosen, else the first.
  NamingBlock(const NamingChoices&, const QStringList& types, QWidget* parent = nullptr);

  // For OK and Apply: false, and the user has been told, when the folder can't be one.
  bool check();
  NamingChoices choices() const;   // trimmed, the extension alone
  void set_shared_naming() const;  // name format, prefix and type are the same for all captured images

 signals:
  void changed();

 private:
  void show_sample();
};
