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
  // The dialog begins with the kernel `opening`, which must fit into the grid. The edited kernel is stored in `list`,
  // which must outlive the dialog. Afterwards the caller saves the list to its file.
  CKerStructDlg(QWidget* parent, KernelList& list, const DibKernel& opening);
  // Returns the row of the list in which the kernel was stored, or nothing if the list hasn't changed.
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
  // The bias of the kernel with which the dialog opened; the new kernel gets the same, since the dialog has no control
  // for it.
  const int32_t bias_;
  QLineEdit* name_;
  QSpinBox *width_, *height_, *x_offset_, *y_offset_;
  KernelGrid* grid_;
  bool modified_ = false;
  std::optional<int> stored_row_;
};
