// Saves many image windows at once.
#pragma once
#include <vector>

#include "ui/form.h"

class CScopeView;
class NamingBlock;

// Folder and names of a batch. They stay the defaults of the next one.
class CBatchSaveDlg : public ui::Dialog {
 public:
  explicit CBatchSaveDlg(QWidget* parent);
  QString folder() const;
  void accept() override;

 private:
  NamingBlock* naming_;
};

std::vector<CScopeView*> unsaved_images();

// Each of them goes into its own file, or into a copy where that one must not be written over. Those that have none get
// names; the dialog asks once for them, and its Cancel saves nothing.
void BatchSave();
