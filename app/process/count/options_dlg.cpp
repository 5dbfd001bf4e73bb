#include "app/process/count/options_dlg.h"

#include <QCheckBox>
#include <QComboBox>
#include <QFormLayout>
#include <QGridLayout>
#include <QGroupBox>
#include <QLineEdit>
#include <QVBoxLayout>

#include "app/base/units.h"
#include "lintavo/lintavo.h"
#include "ui/ask.h"
#include "ui/color_button.h"
#include "ui/modal.h"

namespace {

template <class Choice>
void fill(QComboBox* box, std::initializer_list<const char*> keys, Choice chosen) {
  for (const char* key : keys) box->addItem(lintavo_string(key));
  box->setCurrentIndex(static_cast<int>(chosen));
}

}  // namespace

CCountOptionsDlg::CCountOptionsDlg(QWidget* parent, double calibration, const std::optional<CountSetup>& values)
    : Named(parent), calibration_(calibration), setup_(values ? *values : load_count_setup()) {
  const CountDisplayOptions& display = setup_.display;
  auto* const column = new QVBoxLayout(this);
  const auto row = [this](QFormLayout* rows, auto* control) {
    rows->addRow(label(control), control);
    return control;
  };
  const auto group = [&](const char* name) {
    auto* const box = add<QGroupBox>(name);
    column->addWidget(box);
    return box;
  };
  auto* const top = new QFormLayout;
  column->addLayout(top);
  fit_ = row(top, add<QComboBox>("fit"));
  auto* const outline = new QFormLayout(group("outline"));
  style_ = row(outline, add<QComboBox>("style"));
  outline_colour_ = row(outline, add<ui::CColorButton>("outline_colour", kCountObjectColour, 10));
  outline->addRow(holes_ = add<QCheckBox>("holes"));
  auto* const labels = new QFormLayout(group("label"));
  label_mode_ = row(labels, add<QComboBox>("label_mode"));
  label_type_ = row(labels, add<QComboBox>("label_type"));
  label_colour_ = row(labels, add<ui::CColorButton>("label_colour", kCountObjectColour, 10));
  auto* const limits = new QGridLayout(group("limits"));
  limits->addWidget(add<QLabel>("minimum"), 0, 1);
  limits->addWidget(add<QLabel>("maximum"), 0, 2);
  const double scale = count_scale(calibration);
  area_ = add_limits(limits, "area", display.area, scale * scale);
  perimeter_ = add_limits(limits, "perimeter", display.perimeter, scale);
  column->addWidget(add_buttons());
  localise("IDD_COUNT_OPTIONS");

  const bool units = counts_in_units(calibration);
  const QString symbol = unit_symbol(units ? ::units().current() : ::units().table()[0]);
  area_.filter->setText(format_text("%s (%s%s)", lintavo_string("ids_layer_sheet4"), symbol,
                                    units ? lintavo_string("ids_square") : QString()));
  perimeter_.filter->setText(format_text("%s (%s)", lintavo_string("ids_layer_perimeter"), symbol));
  fill(fit_, {"ids_objcount_app_none", "ids_objcount_app_circle", "ids_objcount_app_ellipse"}, setup_.shape_fit);
  fill(style_, {"ids_objcount_os_outline", "ids_objcount_os_filled", "ids_objcount_os_none"}, setup_.draw_style);
  fill(label_mode_, {"ids_xor", "ids_objcount_colored", "ids_none"}, display.label_mode);
  fill(label_type_, {"ids_objcount_number", "ids_layer_sheet4", "ids_layer_perimeter"}, display.label_type);
  outline_colour_->set_color(setup_.outline_color);
  label_colour_->set_color(display.label_color);
  holes_->setChecked(setup_.with_holes);
  update_controls();
  ok_button()->setEnabled(!values);
  ok_button()->setDefault(true);

  const auto changed = [this] {
    update_controls();
    ok_button()->setEnabled(true);
  };
  for (QComboBox* box : {fit_, style_, label_mode_, label_type_})
    connect(box, &QComboBox::currentIndexChanged, this, changed);
  for (QCheckBox* box : {holes_, area_.filter, perimeter_.filter}) connect(box, &QCheckBox::toggled, this, changed);
  for (ui::CColorButton* button : {outline_colour_, label_colour_})
    connect(button, &ui::CColorButton::color_picked, this, changed);
  for (QLineEdit* edit : {area_.min, area_.max, perimeter_.min, perimeter_.max})
    connect(edit, &QLineEdit::textChanged, this, changed);
}

CCountOptionsDlg::LimitRow CCountOptionsDlg::add_limits(QGridLayout* grid, const QString& name,
                                                        const CountLimits& limits, double unit_per_pixel) {
  const LimitRow made{add<QCheckBox>(name), add<QLineEdit>(name + "_min"), add<QLineEdit>(name + "_max")};
  const int row = grid->rowCount();
  grid->addWidget(made.filter, row, 0);
  grid->addWidget(made.min, row, 1);
  grid->addWidget(made.max, row, 2);
  made.filter->setChecked(limits.filter);
  const auto text = [&](double pixels) { return QString::number(pixels * unit_per_pixel, 'g', 10); };
  if (limits.min > 0) made.min->setText(text(limits.min));
  if (limits.max < kCountNoLimit) made.max->setText(text(limits.max));
  return made;
}

void CCountOptionsDlg::update_controls() {
  const CountLabelMode mode{label_mode_->currentIndex()};
  outline_colour_->setEnabled(CountDraw{style_->currentIndex()} != CountDraw::None);
  label_colour_->setEnabled(mode == CountLabelMode::Coloured);
  label_type_->setEnabled(mode != CountLabelMode::None);
  for (const LimitRow& row : {area_, perimeter_}) {
    for (QLineEdit* edit : {row.min, row.max}) edit->setEnabled(row.filter->isChecked());
  }
}

bool CCountOptionsDlg::read_limits(const LimitRow& row, double unit_per_pixel, CountLimits& limits) {
  const auto read = [&](QLineEdit* edit, double none, double& pixels) {
    const auto number = ui::read_float(edit);
    pixels = number ? *number / unit_per_pixel : none;
    if (number || edit->text().trimmed().isEmpty()) return true;
    edit->setFocus();
    edit->selectAll();
    ui::ask(this, lintavo_string("ids_inputv"), ui::Ask::Error);
    return false;
  };
  limits.filter = row.filter->isChecked();
  return !limits.filter || (read(row.min, 0, limits.min) && read(row.max, kCountNoLimit, limits.max));
}

void CCountOptionsDlg::accept() {
  CountDisplayOptions& display = setup_.display;
  const double scale = count_scale(calibration_);
  if (!read_limits(area_, scale * scale, display.area) || !read_limits(perimeter_, scale, display.perimeter)) return;
  setup_.shape_fit = CountFit{fit_->currentIndex()};
  setup_.draw_style = CountDraw{style_->currentIndex()};
  setup_.outline_color = outline_colour_->chosen();
  setup_.with_holes = holes_->isChecked();
  display.label_mode = CountLabelMode{label_mode_->currentIndex()};
  display.label_type = CountLabelType{label_type_->currentIndex()};
  display.label_color = label_colour_->chosen();
  save_count_setup(setup_);
  QDialog::accept();
}

std::optional<CountSetup> ask_count_setup(QWidget* parent, double calibration,
                                          const std::optional<CountSetup>& values) {
  ui::Modal<CCountOptionsDlg> dialog(parent, calibration, values);
  return dialog.run() == QDialog::Accepted ? std::optional(dialog->setup()) : std::nullopt;
}
