// Saves many image windows at once.
#pragma once
#include <vector>

#include "ui/form.h"

class CScopeView;
class NamingBlock;
struct ImageToName;

// Folder and names of a batch. They stay the defaults of the next one.
class CBatchSaveDlg : public ui::Dialog {
 public:
  CBatchSaveDlg(QWidget* parent, ImageToName first, QStringList notes);
  QString folder() const;
  void accept() override;

 private:
  NamingBlock* naming_;
};

std::vector<CScopeView*> unsaved_images();

// Each of them goes into its own file, after a question that names those files; No leaves these out. Those that have
// none, or one that can't be written, get names; the dialog asks once for them. Cancel saves nothing.
void BatchSave();
