// The Edit Kernel dialog: the user types the numbers of a kernel into a grid. OK puts the kernel into the list under
// its name.
#pragma once
#include <optional>

#include "app/process/filters/kernel_grid.h"
#include "app/process/filters/kernel_list.h"
#include "ui/form.h"

class QLineEdit;
class QSpinBox;

class CKerStructDlg : public ui::Dialog {
 public:
  // `opening` must fit into the grid. The list outlives the dialog, and the caller saves it.
  CKerStructDlg(QWidget* parent, KernelList& list, const DibKernel& opening);
  // Returns the row of the stored kernel, or nothing if the list hasn't changed.
  std::optional<int> stored_row() const { return stored_row_; }
  void accept() override;

 private:
  template <class Box>
  QSpinBox* add_spin(const char* name, int high, int value);
  QSize cells() const;
  QPoint anchor() const;
  void size_changed();
  void OnFill();
  DibKernel kernel() const;
  bool StoreKernel();

  KernelList& list_;
  const int32_t bias_;  // the dialog has no control for the bias, so the new kernel gets that of `opening`
  QLineEdit* name_;
  QSpinBox *width_, *height_, *x_offset_, *y_offset_;
  KernelGrid* grid_;
  bool modified_ = false;
  std::optional<int> stored_row_;
};
