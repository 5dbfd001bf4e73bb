#include "app/process/filters/tool_dialog.h"

#include <QGridLayout>
#include <QGroupBox>
#include <QRadioButton>
#include <QSlider>
#include <QVBoxLayout>
#include <algorithm>
#include <array>
#include <vector>

#include "app/process/edit/preview_dialog.h"
#include "imaging/tools/filters.h"
#include "lintavo/lintavo.h"

namespace {

struct ToolValues {
  std::array<int, 3> at;  // the sliders' positions
  SmoothKind kind;
};

struct Tool {
  struct Slider {
    const char* name;
    int low, high, opening;
  };
  Cmd command;
  const char *texts, *undo_key;
  std::array<Slider, 3> sliders;
  Result (*run)(PackedDib&, const ToolValues&);
};

Result non_local_means(PackedDib& image, const ToolValues& v) {
  if (v.at[0] == 1) return Result::Unchanged;  // switched off
  const float h = static_cast<float>(v.at[0]) / 16.7f;
  return ipex_nlm_denoise(image, h, h, v.at[1] / 4 | 1, v.at[2] / 7 | 1);
}

// clang-format off
constexpr Tool kTools[] = {
    {Cmd::NonLocalMeans, "IDD_NLM", "ids_den",
     {{{"strength", 1, 100, 50}, {"template_window", 1, 100, 50}, {"search_window", 1, 100, 50}}}, non_local_means},
    {Cmd::BilateralFilter, "IDD_BF", "ids_den", {{{"value_domain", 1, 10, 5}, {"space_domain", 1, 100, 20}}},
     [](PackedDib& image, const ToolValues& v) { return ipex_bilateral(image, v.at[0], v.at[1]); }},
    {Cmd::HistogramEqualization, "IDD_CLAHE", "ids_pd_histogram", {{{"strength", 1, 200, 10}}},
     [](PackedDib& image, const ToolValues& v) { return ipex_clahe(image, v.at[0]); }},
    {Cmd::UnsharpMask, "IDD_UNSHARPMASK", "ids_sharpen", {{{"radius", 1, 5, 1}, {"threshold", 1, 255, 5}, {"amount", 1, 255, 1}}},
     [](PackedDib& image, const ToolValues& v) { return ipex_unsharp_mask(image, v.at[0], v.at[1], v.at[2]); }},
    {Cmd::LocalColorCorrection, "IDD_LLC", "ids_llc", {{{"strength", 1, 100, 50}}},
     [](PackedDib& image, const ToolValues& v) { return ipex_local_color_correction(image, 101 - v.at[0]); }},
    {Cmd::EdgePreservingSmooth, "IDD_EDGEPRESERVINGSMOOTH", "ids_smooth", {{{"spatial_sigma", 0, 200, 60}, {"range_sigma", 0, 100, 40}}},
     [](PackedDib& image, const ToolValues& v) { return ipex_edge_preserving_smooth(image, v.kind, v.at[0], v.at[1]); }},
    {Cmd::DetailEnhance, "IDD_DETAILENHANCE", "ids_detailenhance", {{{"spatial_sigma", 0, 200, 60}, {"range_sigma", 0, 100, 40}}},
     [](PackedDib& image, const ToolValues& v) { return ipex_detail_enhance(image, v.at[0], v.at[1]); }},
};
// clang-format on

class CToolDlg : public PreviewDialog {
 public:
  CToolDlg(QWidget* parent, ImageEdit& edit, const Tool& tool) : PreviewDialog(parent, edit), tool_(tool) {
    auto* const page = new QVBoxLayout(this);
    if (tool.command == Cmd::EdgePreservingSmooth) page->addWidget(make_kinds());
    auto* const rows = new QGridLayout;
    rows->setColumnStretch(1, 1);
    rows->setSpacing(10);
    page->addLayout(rows);
    for (const Tool::Slider& slider : tool.sliders) {
      if (slider.name) add_slider(*rows, slider);
    }
    page->addStretch();
    page->addSpacing(6);
    QDialogButtonBox* const buttons = add_buttons();
    page->addWidget(buttons);
    if (tool.command == Cmd::NonLocalMeans) {
      defaults_ = add<QPushButton>("defaults");
      defaults_->setAutoDefault(false);
      defaults_->setEnabled(false);
      buttons->addButton(defaults_, QDialogButtonBox::ResetRole);
      connect(defaults_, &QPushButton::clicked, this, &CToolDlg::OnDefaults);
    }
    localise(tool.texts);
    rows_[0].slider->setFocus();
    ApplyFilter();
  }

  QString undo_name() const override { return lintavo_string(tool_.undo_key); }

 private:
  struct Row {
    QSlider* slider;
    QLabel* value;
  };

  QWidget* make_kinds() {
    auto* const box = add<QGroupBox>("filter");
    auto* const line = new QHBoxLayout(box);
    auto* const recursive = add<QRadioButton>("recursive");
    line->addWidget(recursive);
    line->addWidget(add<QRadioButton>("normalized_convolution"));
    recursive->setChecked(true);
    connect(recursive, &QRadioButton::toggled, this, [this](bool on) {
      kind_ = on ? kSmoothRecursive : kSmoothNormalizedConvolution;
      ApplyFilter();
    });
    return box;
  }

  void add_slider(QGridLayout& grid, const Tool::Slider& limits) {
    auto* const slider = add<QSlider>(limits.name, Qt::Horizontal);
    slider->setRange(limits.low, limits.high);
    slider->setValue(limits.opening);
    slider->setPageStep(limits.high > 10 ? 10 : 1);
    slider->setTracking(false);  // each run is costly: none while the thumb is held
    slider->setMinimumWidth(260);
    auto* const value = add<QLabel>(QString(limits.name) + "_value", QString::number(limits.opening));
    value->setAlignment(Qt::AlignRight | Qt::AlignVCenter);
    value->setMinimumWidth(fontMetrics().horizontalAdvance("000"));
    const int line = static_cast<int>(rows_.size());
    grid.addWidget(label(slider), line, 0);
    grid.addWidget(slider, line, 1);
    grid.addWidget(value, line, 2);
    rows_.push_back({slider, value});
    connect(slider, &QSlider::sliderMoved, value, qOverload<int>(&QLabel::setNum));
    connect(slider, &QSlider::valueChanged, this, &CToolDlg::OnSliderReleased);
  }

  void OnSliderReleased() {
    if (defaults_) defaults_->setEnabled(true);
    ApplyFilter();
  }

  void OnDefaults() {
    rows_[0].slider->setFocus();
    defaults_->setEnabled(false);
    for (size_t i = 0; i < rows_.size(); ++i) {
      const QSignalBlocker quiet(rows_[i].slider);
      rows_[i].slider->setValue(tool_.sliders[i].opening);
    }
    ApplyFilter();
  }

  void ApplyFilter() {
    ToolValues values{{}, kind_};
    for (size_t i = 0; i < rows_.size(); ++i) rows_[i].value->setNum(values.at[i] = rows_[i].slider->value());
    preview_.show([run = tool_.run, values](PackedDib& image) { return run(image, values); });
  }

  const Tool& tool_;
  std::vector<Row> rows_;
  SmoothKind kind_ = kSmoothRecursive;
  QPushButton* defaults_ = nullptr;
};

}  // namespace

void run_tool_dialog(CScopeView& view, Cmd command) {
  const auto* const tool = std::ranges::find(kTools, command, &Tool::command);
  if (tool != std::end(kTools)) run_with_preview<CToolDlg>(view, *tool);
}
