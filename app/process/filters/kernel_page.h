// The page of the filter sheet with the user's own convolution kernels and structuring elements.
#pragma once
#include <array>

#include "app/process/filters/filter_page.h"
#include "app/process/filters/kernel_list.h"

class QListWidget;

class CKerPage : public FilterPage {
 public:
  CKerPage();
  void init() override;
  bool leave() override;
  bool ready() override;

 private:
  struct Kernels {
    KernelList list;
    Setting<int> setting;
    int row = 0;  // the selected row; outside the list only if the list is empty
  };
  Kernels& shown();
  const Kernels& shown() const;
  void values_changed() override;
  Change level_filter() const override;
  void fill();
  void open_editor(const DibKernel&);
  void OnEdit();
  void OnDelete();

  std::array<Kernels, 2> kernels_;   // one for each KernelKind
  const Kernels* filled_ = nullptr;  // the kernels whose names the list on the page shows
  QListWidget* names_;
  QWidget *operations_, *strength_;
};
