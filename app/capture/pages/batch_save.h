// Saves many image windows at once.
#pragma once
#include <vector>

#include "ui/form.h"

class CScopeView;
class NamingBlock;

// When all changed images are saved at once, this dialog asks for the folder and the names of those that have no file
// yet. The answers are the defaults for the next time.
class CBatchSaveDlg : public ui::Dialog {
 public:
  explicit CBatchSaveDlg(QWidget* parent);
  QString folder() const;
  void accept() override;

 private:
  NamingBlock* naming_;
};

std::vector<CScopeView*> unsaved_images();

// Saves all images with changes, each to its own file, or to a copy if that file must not be overwritten. If there are
// images without a file, a dialog asks once how to name them; Cancel in this dialog saves nothing at all.
void BatchSave();
