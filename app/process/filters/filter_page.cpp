#include "app/process/filters/filter_page.h"

#include <QCheckBox>
#include <QGroupBox>
#include <QRadioButton>
#include <QScopedValueRollback>
#include <QSpinBox>
#include <algorithm>

#include "imaging/bitmap/engine.h"
#include "lintavo/lintavo.h"

namespace {

template <class Box>
Box* add_part(QBoxLayout* to) {
  auto* const part = new QWidget;
  to->addWidget(part);
  auto* const inside = new Box(part);
  inside->setContentsMargins(0, 0, 0, 0);
  return inside;
}

}  // namespace

FilterPage::FilterPage(const char* undo_key) : undo_key_(undo_key), columns_(new QHBoxLayout(this)) {
  setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Expanding);
}

QString FilterPage::undo_name() const {
  return lintavo_string(undo_key_);
}

Change FilterPage::filter() const {
  return [run = level_filter()](PackedDib& image) {
    PackedDib levels = image;
    if (const Result made = dib_to_levels(levels); !succeeded(made)) return made;
    const Result result = run(levels);
    if (result == Result::Done) image = std::move(levels);
    return result;
  };
}

void FilterPage::activated() {
  kCurrentPage.write(sheet()->current());
  for (const auto& [setting, value] : values_) set_value(*setting, setting->read());
  values_changed();
}

bool FilterPage::leave() {
  {
    const platform::SettingsBatch batch;
    for (auto& [setting, value] : values_) setting->write(value.now = value.read());
  }
  values_changed();
  return true;
}

void FilterPage::changed() {
  if (!showing_) FilterPage::leave();
}

void FilterPage::set_value(const Setting<int>& setting, int number) {
  const QScopedValueRollback quiet(showing_, true);
  Value& value = values_.at(&setting);
  value.show(value.now = number);
}

QVBoxLayout* FilterPage::add_group(const char* name) {
  auto* const box = add<QGroupBox>(name);
  // The first group of each page gets the same minimum width, so that all pages are equally wide.
  if (columns_->count() == 0) box->setMinimumWidth(22 * fontMetrics().averageCharWidth());
  columns_->addWidget(box);
  return new QVBoxLayout(box);
}

void FilterPage::keep_room(QBoxLayout* group) {
  group->addStretch();
  QWidget* const box = group->parentWidget();
  box->setMinimumWidth(std::max(box->sizeHint().width(), 26 * box->fontMetrics().averageCharWidth()));
  box->setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Ignored);
}

FilterPage::Choices FilterPage::add_choices(QBoxLayout* to, const Setting<int>& setting,
                                            std::initializer_list<const char*> names) {
  auto* const column = add_part<QVBoxLayout>(to);
  auto* const buttons = new QButtonGroup(this);
  for (int id = 0; const char* name : names) {
    auto* const button = add<QRadioButton>(name);
    buttons->addButton(button, id++);
    column->addWidget(button);
  }
  values_[&setting] = {[buttons] { return buttons->checkedId(); },
                       [buttons](int id) { buttons->button(id)->setChecked(true); }};
  connect(buttons, &QButtonGroup::idToggled, this, [this](int, bool on) {
    if (on) changed();
  });
  return {column->parentWidget(), buttons};
}

QWidget* FilterPage::add_number(QBoxLayout* to, const Setting<int>& setting, const char* name) {
  auto* const row = add_part<QHBoxLayout>(to);
  auto* const box = add<ui::SpinBox>(name);
  box->setRange(setting.low, setting.high);
  box->setAlignment(Qt::AlignRight);
  box->setMinimumWidth(fontMetrics().horizontalAdvance("000000000"));
  row->addWidget(label(box), 1);
  row->addWidget(box);
  values_[&setting] = {[box] { return box->value(); }, [box](int number) { box->setValue(number); }};
  connect(box, &QSpinBox::valueChanged, this, &FilterPage::changed);
  return row->parentWidget();
}

QWidget* FilterPage::add_check(QBoxLayout* to, const Setting<int>& setting, const char* name) {
  auto* const box = add<QCheckBox>(name);
  to->addWidget(box);
  values_[&setting] = {[box] { return static_cast<int>(box->isChecked()); }, [box](int on) { box->setChecked(on); }};
  connect(box, &QCheckBox::toggled, this, &FilterPage::changed);
  return box;
}
