#include "app/process/adjust/adjust_dialog.h"

#include <QButtonGroup>
#include <QGridLayout>
#include <QGroupBox>
#include <QRadioButton>
#include <QSlider>
#include <QVBoxLayout>
#include <algorithm>

#include "app/process/adjust/change_by_colour.h"
#include "lintavo/lintavo.h"

namespace {

// clang-format off
constexpr Adjustment kAdjustments[] = {
    {Cmd::BrightnessContrast, "IDD_ADJUSTBC", "ids_pd_bcadj", 0, 10, false, {{{"brightness", -150, 150}, {"contrast", -150, 150}}},
     [](PackedDib& image, const AdjustValues& v) {
       const Result brightness = dib_brightness(image, v[0]);
       if (!succeeded(brightness)) return brightness;
       const Result contrast = dib_contrast(image, v[1]);
       return contrast == Result::Unchanged ? brightness : contrast;
     }},
    {Cmd::AdjustColor, "IDD_COLOR", "ids_pd_coloradj", 0, 10, false,
     {{{"first", -100, 100}, {"second", -100, 100}, {"third", -100, 100}}},
     [](PackedDib& image, const AdjustValues& v) {
       const auto model = static_cast<DibColorModel>(v[3]);
       const auto change = [&](PackedDib& colours) { return dib_adjust_color(colours, model, v[0], v[1], v[2]); };
       return model == kDibHsi || model == kDibHls ? change_by_colour(image, change) : change(image);
     }},
    {Cmd::Gamma, "IDD_GAMMA", "ids_pd_gammaadj", 10, 1, true, {{{"gamma", 0, 30}}},
     [](PackedDib& image, const AdjustValues& v) { return dib_gamma(image, v[0] / 10.0); }},
    {Cmd::AdjustHms, "IDD_HMS", "ids_pd_hmsadj", 0, 10, false,
     {{{"highlight", -100, 100}, {"midtone", -100, 100}, {"shadow", -100, 100}}},
     [](PackedDib& image, const AdjustValues& v) { return dib_adjust_hms(image, v[0], v[1], v[2]); }},
};
// clang-format on

// The colour models in the engine's order, and the letters of their components.
constexpr struct {
  const char *name, *letters;
} kModel[] = {{"rgb", "RGB"}, {"cmyk", "CMY"}, {"hsi", "HSI"}, {"hls", "HLS"}};

}  // namespace

CAdjustDlg::CAdjustDlg(QWidget* parent, ImageEdit& edit, const Adjustment& kind)
    : PreviewDialog(parent, edit), kind_(kind) {
  values_ = {kind.opening, kind.opening, kind.opening, 0};
  const bool models = kind.command == Cmd::AdjustColor;
  auto* const page = new QVBoxLayout(this);
  if (models) page->addWidget(make_models());
  auto* const rows = new QGridLayout;
  rows->setColumnStretch(1, 1);
  rows->setHorizontalSpacing(10);
  rows->setVerticalSpacing(10);
  page->addLayout(rows);
  for (size_t i = 0; i < kind.sliders.size() && kind.sliders[i].name; ++i) {
    const AdjustSlider& row = kind.sliders[i];
    auto* const slider = add<QSlider>(row.name, Qt::Horizontal);
    slider->setTracking(false);  // a value counts when the thumb is let go
    slider->setRange(row.low, row.high);
    slider->setValue(kind.opening);
    slider->setPageStep(10);
    slider->setTickInterval(kind.tick);
    slider->setTickPosition(QSlider::TicksBelow);
    slider->setMinimumWidth(280);
    auto* const value = add<QLabel>(QString(row.name) + "_value");
    value->setAlignment(Qt::AlignRight);
    value->setMinimumWidth(fontMetrics().horizontalAdvance("-000"));
    const int line = static_cast<int>(i);
    rows_.push_back({models ? add<QLabel>(QString(row.name) + "_letter") : label(slider), slider, value});
    // At the height of the groove, which stands above the ticks.
    rows->addWidget(rows_[i].name, line, 0, Qt::AlignTop);
    rows->addWidget(slider, line, 1);
    rows->addWidget(value, line, 2, Qt::AlignTop);
    show_value(i, kind.opening);

    connect(slider, &QSlider::sliderMoved, this, [this, i](int position) { show_value(i, position); });
    connect(slider, &QSlider::valueChanged, this, [this, i](int position) {
      values_[i] = position;
      show_value(i, position);
      ok_button()->setEnabled(true);
      preview_.show([apply = kind_.apply, v = values_](PackedDib& image) { return apply(image, v); });
    });
  }
  page->addStretch();
  page->addWidget(add_buttons());
  localise(kind.texts);
  if (models) choose_model(kDibRgb);
  ok_button()->setEnabled(false);
  rows_[0].slider->setFocus();
}

QWidget* CAdjustDlg::make_models() {
  auto* const box = add<QGroupBox>("models");
  auto* const line = new QHBoxLayout(box);
  auto* const group = new QButtonGroup(this);
  for (int i = 0; i < static_cast<int>(std::size(kModel)); ++i) {
    auto* const button = add<QRadioButton>(kModel[i].name);
    group->addButton(button, i);
    line->addWidget(button);
  }
  group->button(0)->setChecked(true);
  connect(group, &QButtonGroup::idClicked, this, [this](int id) { choose_model(static_cast<DibColorModel>(id)); });
  return box;
}

// Begins anew; the window keeps the last preview until a slider moves or the dialog is cancelled.
void CAdjustDlg::choose_model(DibColorModel model) {
  values_ = {0, 0, 0, model};
  for (size_t i = 0; i < rows_.size(); ++i) {
    const QString letter(QLatin1Char(kModel[model].letters[i]));
    rows_[i].name->setText(letter);
    auto* const slider = rows_[i].slider;
    slider->setAccessibleName(letter);
    const QSignalBlocker quiet(slider);
    slider->setValue(0);
    show_value(i, 0);
  }
  ok_button()->setEnabled(false);
}

QString CAdjustDlg::value_text(int position) const {
  return kind_.tenths ? format_text("%.1f", position / 10.0) : QString::number(position);
}

void CAdjustDlg::show_value(size_t slider, int position) {
  rows_[slider].value->setText(value_text(position));
}

QString CAdjustDlg::undo_name() const {
  const QString name = lintavo_string(kind_.undo_key);
  return kind_.tenths ? format_text("%s: %1.f", name, values_[0] / 10.0) : name;
}

void run_adjustment(CScopeView& view, Cmd command) {
  const auto* const kind = std::find_if(std::begin(kAdjustments), std::end(kAdjustments),
                                        [=](const auto& a) { return a.command == command; });
  if (kind != std::end(kAdjustments)) run_with_preview<CAdjustDlg>(view, *kind);
}
