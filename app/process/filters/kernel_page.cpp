#include "app/process/filters/kernel_page.h"

#include <QListWidget>
#include <QPushButton>
#include <algorithm>
#include <utility>

#include "app/process/filters/kernel_editor.h"
#include "imaging/bitmap/engine.h"
#include "lintavo/lintavo.h"
#include "ui/ask.h"
#include "ui/modal.h"

namespace {

constexpr char kSection[] = "Brenlow/Kernel_Page";
constexpr Setting<int> kKind{kSection, "FilterType", 0, 0, static_cast<int>(KernelKind::Morphological)};
constexpr Setting<int> kOperation{kSection, "KerFilterType", 0, 0, kMorphClose};
constexpr Setting<bool> kFirstOpen{"Brenlow/Share_Data", "FirstOpen", true};

}  // namespace

CKerPage::CKerPage()
    : FilterPage("ids_pd_kernel"),
      kernels_{{{KernelList(KernelKind::Convolution), {kSection, "ConvoluteStruct"}},
                {KernelList(KernelKind::Morphological), {kSection, "MorphologicalStruct"}}}} {
  QVBoxLayout* const kinds = add_group("filters");
  add_choices(kinds, kKind, {"convolution", "morphological"});
  kinds->addStretch();
  QVBoxLayout* const options = add_group("option");
  operations_ = add_choices(options, kOperation, {"erode", "dilate", "open", "close"}).all;
  add_number(options, kPasses, "passes");
  strength_ = add_number(options, kStrength, "strength");

  QVBoxLayout* const column = add_group("kernels_group");
  names_ = add<QListWidget>("kernels");
  names_->setFixedWidth(256);
  column->addWidget(names_);
  auto* const buttons = new QHBoxLayout;
  column->addLayout(buttons);
  buttons->addWidget(add_button("new", [this] {
    open_editor({.width = 3, .height = 3, .anchor_x = 1, .anchor_y = 1, .points = {}, .weights = {}, .name = {}});
  }));
  buttons->addWidget(add_button("edit", [this] { OnEdit(); }));
  buttons->addWidget(add_button("delete", [this] { OnDelete(); }));
  connect(names_, &QListWidget::itemDoubleClicked, this, &CKerPage::OnEdit, Qt::QueuedConnection);
  connect(names_, &QListWidget::itemSelectionChanged, this, [this] {
    if (const auto chosen = names_->selectedItems(); !chosen.isEmpty()) {
      shown().row = names_->row(chosen.first());
      set_modified();
    } else if (QListWidgetItem* const item = names_->item(shown().row)) {
      // If the user has deselected the kernel, it is selected again, since Apply would still run it.
      item->setSelected(true);
    }
  });
  localise("IDD_KERPAGE");
  keep_room(options);
}

void CKerPage::init() {
  const bool first = kFirstOpen.read();
  for (Kernels& kernels : kernels_) {
    if (first) {
      kernels.list.start_anew();
    } else {
      kernels.list.load();
    }
    const int stored = kernels.setting.read();
    kernels.row = kernels.list.at(stored) ? stored : 0;
  }
  kFirstOpen.write(false);
}

bool CKerPage::leave() {
  for (const Kernels& kernels : kernels_) kernels.setting.write(kernels.row);
  return FilterPage::leave();
}

CKerPage::Kernels& CKerPage::shown() {
  return kernels_[value<size_t>(kKind)];
}
const CKerPage::Kernels& CKerPage::shown() const {
  return kernels_[value<size_t>(kKind)];
}

Change CKerPage::level_filter() const {
  const DibKernel& chosen = *shown().list.at(shown().row);
  using std::placeholders::_1;
  if (shown().list.kind() == KernelKind::Convolution)
    return std::bind(dib_convolve, _1, chosen, value(kPasses), value(kStrength));
  static constexpr decltype(&dib_erode) kRuns[] = {dib_erode, dib_dilate, dib_open, dib_close};
  return std::bind(kRuns[value(kOperation)], _1, chosen, value(kPasses));
}

void CKerPage::values_changed() {
  const bool convolution = shown().list.kind() == KernelKind::Convolution;
  operations_->setVisible(!convolution);
  strength_->setVisible(convolution);
  if (filled_ != &shown()) fill();
}

void CKerPage::fill() {
  filled_ = &shown();
  const QSignalBlocker quiet(names_);
  names_->clear();
  for (const DibKernel& kernel : filled_->list.kernels()) names_->addItem(QString::fromStdString(kernel.name));
  names_->setCurrentItem(names_->item(filled_->row));
}

void CKerPage::open_editor(const DibKernel& kernel) {
  Kernels& kernels = shown();
  ui::Modal<CKerStructDlg> editor(this, kernels.list, kernel);
  if (editor.run() != QDialog::Accepted) return;
  kernels.row = editor->stored_row().value_or(kernels.row);
  fill();
  kernels.list.save();
}

bool CKerPage::ready() {
  if (shown().list.at(shown().row)) return true;
  ui::ask(this, lintavo_string("ids_pd_nostructure"));
  return false;
}

void CKerPage::OnEdit() {
  if (!ready()) return;
  const DibKernel& chosen = *shown().list.at(shown().row);
  if (std::max(chosen.width, chosen.height) > KernelGrid::kLargest) {
    ui::ask(this, lintavo_string("ids_pd_exceed"));
  } else {
    open_editor(chosen);
  }
}

void CKerPage::OnDelete() {
  if (!ready() || ui::ask(this, lintavo_string("ids_pd_deletesure"), ui::Ask::YesNo) != ui::Answer::Yes) return;
  Kernels& kernels = shown();
  kernels.list.remove(std::exchange(kernels.row, 0));
  fill();
  kernels.list.save();
}
