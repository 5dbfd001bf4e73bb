#include "app/process/adjust/adjust_dialog.h"

#include <QButtonGroup>
#include <QGridLayout>
#include <QGroupBox>
#include <QRadioButton>
#include <QSlider>
#include <QVBoxLayout>
#include <algorithm>

#include "app/bitmap/engine.h"
#include "app/process/adjust/change_by_colour.h"
#include "lintavo/lintavo.h"
#include "ui/ask.h"
#include "ui/modal.h"

namespace {

// clang-format off
constexpr Adjustment kAdjustments[] = {
    // CAdjustBCDlg
    {Cmd::BrightnessContrast, "IDD_ADJUSTBC", "ids_pd_bcadj", 0, 10, false, {{{1389, 1405, -150, 150}, {1223, 1407, -150, 150}}},
     [](PackedDib& image, const AdjustValues& v) {
       return static_cast<int>((v[0] == 0 || dib_brightness(image, v[0])) && (v[1] == 0 || dib_contrast(image, v[1])));
     }},
    // CAdjustColorDlg
    {Cmd::AdjustColor, "IDD_COLOR", "ids_pd_coloradj", 0, 10, false,
     {{{1421, 1483, -100, 100}, {1423, 1487, -100, 100}, {1425, 1491, -100, 100}}},
     [](PackedDib& image, const AdjustValues& v) { 
       const auto change = [&v](PackedDib& colours) { return dib_adjust_color(colours, v[3], v[0], v[1], v[2]); };
       return v[3] == kDibHsi || v[3] == kDibHls ? change_by_colour(image, change) : change(image);
     }},
    // CAdjustGammaDlg
    {Cmd::Gamma, "IDD_GAMMA", "ids_pd_gammaadj", 10, 1, true, {{{1217, 1408, 0, 30}}},
     [](PackedDib& image, const AdjustValues& v) { return v[0] == 10 ? 1 : dib_gamma(image, v[0] / 10.0); }},
    // CAdjustHmsDlg
    {Cmd::AdjustHms, "IDD_HMS", "ids_pd_hmsadj", 0, 10, false,
     {{{1313, 1414, -100, 100}, {1320, 1415, -100, 100}, {1339, 1416, -100, 100}}},
     [](PackedDib& image, const AdjustValues& v) {
       return v[0] == 0 && v[1] == 0 && v[2] == 0 ? 1 : dib_adjust_hms(image, v[0], v[1], v[2]);
     }},
};
// clang-format on

// The colour models in the engine's order, and the letters of their components.
constexpr int kModels = 1020;
constexpr struct {
  int id;
  const char* letters;
} kModel[] = {{1146, "RGB"}, {1026, "CMY"}, {1159, "HSI"}, {1165, "HLS"}};
constexpr int kLetters[] = {1470, 1473, 1477};

}  // namespace

CAdjustDlg::CAdjustDlg(QWidget* parent, ImageEdit& edit, const Adjustment& kind)
    : Named(parent), kind_(kind), preview_(edit) {
  values_ = {kind.opening, kind.opening, kind.opening, 0};
  const bool models = kind.command == Cmd::AdjustColor;
  auto* const page = new QVBoxLayout(this);
  if (models) page->addWidget(make_models());
  auto* const rows = new QGridLayout;
  rows->setColumnStretch(1, 1);
  rows->setHorizontalSpacing(10);
  rows->setVerticalSpacing(10);
  page->addLayout(rows);
  for (size_t i = 0; i < kind.sliders.size() && kind.sliders[i].id; ++i) {
    const AdjustSlider& row = kind.sliders[i];
    auto* const slider = add<QSlider>(row.id, Qt::Horizontal);
    slider->setTracking(false);  // a value counts when the thumb is let go
    slider->setRange(row.low, row.high);
    slider->setValue(kind.opening);
    slider->setPageStep(10);
    slider->setTickInterval(kind.tick);
    slider->setTickPosition(QSlider::TicksBelow);
    slider->setMinimumWidth(280);
    auto* const value = add<QLabel>(row.label);
    value->setAlignment(Qt::AlignRight);
    value->setMinimumWidth(fontMetrics().horizontalAdvance("-000"));
    const int line = static_cast<int>(i);
    // At the height of the groove, which stands above the ticks.
    rows->addWidget(models ? add<QLabel>(kLetters[i]) : label(row.id), line, 0, Qt::AlignTop);
    rows->addWidget(slider, line, 1);
    rows->addWidget(value, line, 2, Qt::AlignTop);
    show_value(i, kind.opening);

    connect(slider, &QSlider::sliderMoved, this, [this, i](int position) { show_value(i, position); });
    connect(slider, &QSlider::valueChanged, this, [this, i](int position) {
      values_[i] = position;
      show_value(i, position);
      at(1)->setEnabled(true);
      preview_.show([apply = kind_.apply, v = values_](PackedDib& image) { return apply(image, v); });
    });
  }
  page->addStretch();
  page->addWidget(add_buttons());
  localise(kind.texts);
  if (models) choose_model(0);
  at(1)->setEnabled(false);
  at(kind.sliders[0].id)->setFocus();
}

QWidget* CAdjustDlg::make_models() {
  auto* const box = add<QGroupBox>(kModels);
  auto* const line = new QHBoxLayout(box);
  auto* const group = new QButtonGroup(this);
  for (int i = 0; i < static_cast<int>(std::size(kModel)); ++i) {
    auto* const button = add<QRadioButton>(kModel[i].id);
    group->addButton(button, i);
    line->addWidget(button);
  }
  group->button(0)->setChecked(true);
  connect(group, &QButtonGroup::idClicked, this, &CAdjustDlg::choose_model);
  return box;
}

// Begins anew; the window keeps the last preview until a slider moves or the dialog is cancelled.
void CAdjustDlg::choose_model(int model) {
  values_ = {0, 0, 0, model};
  for (size_t i = 0; i < std::size(kLetters); ++i) {
    const QString letter(QLatin1Char(kModel[model].letters[i]));
    at<QLabel>(kLetters[i])->setText(letter);
    auto* const slider = at<QSlider>(kind_.sliders[i].id);
    slider->setAccessibleName(letter);
    const QSignalBlocker quiet(slider);
    slider->setValue(0);
    show_value(i, 0);
  }
  at(1)->setEnabled(false);
}

QString CAdjustDlg::value_text(int position) const {
  return kind_.tenths ? format_text("%.1f", position / 10.0) : QString::number(position);
}

void CAdjustDlg::show_value(size_t slider, int position) {
  at<QLabel>(kind_.sliders[slider].label)->setText(value_text(position));
}

QString CAdjustDlg::undo_name() const {
  const QString name = lintavo_string(kind_.undo_key);
  return kind_.tenths ? format_text("%s: %1.f", name, values_[0] / 10.0) : name;
}

void CAdjustDlg::accept() {
  if (preview_.finish() > 0) return QDialog::accept();
  ui::ask(this, lintavo_string("ids_memory"), ui::Ask::Error);
}

void run_adjustment(CScopeView& view, Cmd command) {
  const auto* const kind = std::find_if(std::begin(kAdjustments), std::end(kAdjustments),
                                        [=](const auto& a) { return a.command == command; });
  ImageEdit edit(view);
  if (!edit || kind == std::end(kAdjustments)) return;
  ui::Modal<CAdjustDlg> dialog(&view, edit, *kind);
  place_beside_picture(*dialog.get(), view);
  if (dialog.run() == QDialog::Accepted) edit.accept(dialog->undo_name());
}
