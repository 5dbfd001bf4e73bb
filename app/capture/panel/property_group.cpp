#include "app/capture/panel/property_group.h"

#include <QButtonGroup>
#include <QCheckBox>
#include <QHBoxLayout>
#include <QPainter>
#include <QRadioButton>
#include <QSignalBlocker>
#include <QSlider>
#include <QVBoxLayout>
#include <algorithm>

#include "app/base/shell.h"
#include "app/capture/panel/exposure_entry.h"
#include "app/capture/panel/exposure_scale.h"
#include "lintavo/lintavo.h"
#include "ui/icons.h"
#include "ui/modal.h"

namespace panel {
namespace {

bool is_time(const Row& row) {
  return row.kind == Kind::Time || row.kind == Kind::WholeTime;
}
bool is_slider(const Row& row) {
  return row.kind == Kind::Slider || is_time(row);
}

// Shows the exposure time: as plain text, or as a button while the mouse is over it.
class CExposureButton final : public QPushButton {
 public:
  CExposureButton(const QLabel* caption, QWidget* parent) : QPushButton(parent), caption_(caption) {
    setAttribute(Qt::WA_Hover);
    setSizePolicy(QSizePolicy::Preferred, QSizePolicy::Fixed);
  }
  // Makes the button as wide as this time needs, if there is room, so that the button stays under the mouse while the
  // time changes.
  void set_longest(uint32_t time) {
    longest_ = format_exposure_long(time);
    updateGeometry();
  }
  QSize sizeHint() const override { return size_of(longest_).expandedTo(size_of(text())); }
  QSize minimumSizeHint() const override { return size_of(text()); }

 protected:
  void paintEvent(QPaintEvent* event) override {
    if (isEnabled() && (underMouse() || hasFocus())) return QPushButton::paintEvent(event);
    QPainter painter(this);
    // The text is grey only if the caption is grey, too: during automatic exposure the button is disabled, but the
    // exposure time on it must stay readable.
    painter.setPen(
        palette().color(caption_->isEnabled() ? QPalette::Active : QPalette::Disabled, QPalette::WindowText));
    painter.drawText(rect(), Qt::AlignRight | Qt::AlignVCenter, text());
  }

 private:
  QSize size_of(const QString& text) const {
    return {fontMetrics().horizontalAdvance(text) + 12, fontMetrics().height() + 2};
  }
  const QLabel* const caption_;
  QString longest_;
};

// Returns whether two neighbouring rows are placed side by side.
bool share_line(const Row& a, const Row& b) {
  const auto push = [](const Row& row) { return row.kind == Kind::Push || row.kind == Kind::Defaults; };
  if (a.kind == Kind::Radio && b.kind == Kind::Radio) return a.prop == b.prop && a.part == b.part;
  return (push(a) && push(b)) || (a.kind == Kind::Check && b.kind == Kind::Check && b.when.prop == P::None);
}

// ---- Conversion between values and slider positions

// Returns the unit of a slider's value in microseconds if the slider has a cubic scale. Returns 0 if the slider's
// position is the value itself.
int64_t cubic_unit(const Info& info) {
  return info.scale == Scale::Cubic ? 1 : info.scale == Scale::CubicMilliseconds ? 1000 : 0;
}
uint32_t microseconds(int64_t value, const Info& info) {
  return static_cast<uint32_t>(std::clamp<int64_t>(value * cubic_unit(info), 0, UINT32_MAX));
}
SliderRange slider_range(const Info& info, size_t part) {
  if (!cubic_unit(info)) return {static_cast<int>(info.min[part]), static_cast<int>(info.max[part])};
  return exposure_slider_range(microseconds(info.min[0], info), microseconds(info.max[0], info));
}
int position_of(int64_t value, const Info& info) {
  if (!cubic_unit(info)) return static_cast<int>(value);
  return exposure_slider_position(microseconds(value, info), microseconds(info.min[0], info),
                                  microseconds(info.max[0], info));
}
int64_t value_at(int position, const Info& info) {
  if (!cubic_unit(info)) return position;
  return exposure_slider_time(position, microseconds(info.min[0], info), microseconds(info.max[0], info)) /
         cubic_unit(info);
}

// Checks or unchecks a radio button. This function can also uncheck the last checked button of a group, which Qt
// wouldn't do.
void check_radio(QAbstractButton* button, bool on) {
  button->group()->setExclusive(false);
  button->setChecked(on);
  button->group()->setExclusive(true);
}

}  // namespace

PropertyGroup::PropertyGroup(const char* key, std::span<const Row> rows, uint64_t reload_on) : reload_on_(reload_on) {
  auto* const column = new QVBoxLayout(this);
  QHBoxLayout* across = nullptr;
  QButtonGroup* radios = nullptr;
  for (const Row& row : rows) {
    for (const P p : {row.prop, row.when.prop}) {
      if (p != P::None) states_[p];
    }
    if (!is_slider(row) && (lines_.empty() || !share_line(lines_.back().row, row))) {
      across = new QHBoxLayout;
      column->addLayout(across);
      radios = row.kind == Kind::Radio ? new QButtonGroup(this) : nullptr;
    }
    Line& line = lines_.emplace_back(Line{row});
    if (is_slider(row)) {
      make_slider(line, *column);
    } else if (row.kind == Kind::Title || row.kind == Kind::Note) {
      auto* const text = add<QLabel>(row.name);
      text->setWordWrap(row.kind == Kind::Note);
      across->addWidget(text, 1);
    } else {
      make_button(line, *across);
      if (radios) radios->addButton(line.button);
    }
  }
  localise(key);
  Refresh();
}

void PropertyGroup::make_button(Line& line, QBoxLayout& across) {
  const Row& row = line.row;
  if (row.kind == Kind::Check) {
    line.button = add<QCheckBox>(row.name);
  } else if (row.kind == Kind::Radio) {
    line.button = add<QRadioButton>(row.name);
  } else {
    line.button = add<QPushButton>(row.name);
    line.button->setIcon(ui::icon(row.icon));
  }
  across.addWidget(line.button, 1);
  connect(line.button, &QAbstractButton::clicked, this, [this, &row](bool on) {
    if (row.command != Cmd::None) return shell().run_command(row.command);
    row.kind == Kind::Defaults ? write_defaults() : write(row, row.kind == Kind::Check ? on : row.value, false);
  });
}

void PropertyGroup::make_slider(Line& line, QBoxLayout& column) {
  const Row& row = line.row;
  const QString name = row.name;
  auto* const slider = line.slider = add<QSlider>(name, Qt::Horizontal);
  auto* const all = new QVBoxLayout;
  all->setSpacing(0);
  column.addLayout(all);
  const auto left_and_right = [all](QWidget* left, QWidget* right) {
    auto* const both = new QHBoxLayout;
    both->addWidget(left, 1);
    both->addWidget(right);
    all->addLayout(both);
  };
  if (is_time(row)) {
    line.caption = label(slider);
    line.button = add<CExposureButton>(name + "_value", line.caption);
    left_and_right(line.caption, line.button);
    connect(line.button, &QPushButton::clicked, this, [this, &row] { ask_time(row); });
  } else if (row.texts != Texts::LowHigh) {
    line.value = add<QLabel>(name + "_value");
    left_and_right(line.label = label(slider), line.value);
  }
  all->addWidget(slider);
  if (row.texts != Texts::Value) {
    line.low = add<QLabel>(name + "_low");
    line.high = add<QLabel>(name + "_high");
    left_and_right(line.low, line.high);
  }
  connect(slider, &QSlider::valueChanged, this, [this, slider, &row](int position) {
    write(row, value_at(position, states_.at(row.prop).info), slider->isSliderDown());
  });
  connect(slider, &QSlider::sliderReleased, this, [this, &row] { released(row); });
}

// ---- Reading the camera's values and showing them

void PropertyGroup::Refresh() {
  for (auto& [p, state] : states_) {
    state.info = port() ? port()->info(p) : built_in_info(p);
    if (port() && held(p)) continue;
    read(p);
    for (const Line& line : lines_) {
      if (line.row.prop == p) show_range(line);
    }
    show_values(p, nullptr);
  }
  enable();
}

void PropertyGroup::OnNotice(Notice notice) {
  const bool values_too = notice == Notice::VideoSize || notice == Notice::SourceDialog;
  values_too ? Refresh() : enable();
}

void PropertyGroup::changed(P p) {
  if (reload_on_ & bit(p)) return Refresh();
  if (states_.contains(p) && !held(p)) follow(p);
}

void PropertyGroup::read(P p) {
  State& state = states_.at(p);
  state.value = state.info.def;
  state.known = port() && port()->read(p, state.value);
}

void PropertyGroup::follow(P p) {
  if (!port()) return;
  State& state = states_.at(p);
  const V before = state.value;
  if (!port()->read(p, state.value)) return;
  state.known = true;
  show_values(p, &before);
  enable();
}

void PropertyGroup::show_range(const Line& line) {
  const Row& row = line.row;
  const Info& info = states_.at(row.prop).info;
  if (row.kind == Kind::Radio && row.text) line.button->setText(row.text(row.value, info));
  if (!line.slider) return;
  if (row.kind == Kind::Time) static_cast<CExposureButton*>(line.button)->set_longest(microseconds(info.max[0], info));
  const auto [low, high] = slider_range(info, row.part);
  const QSignalBlocker blocker(line.slider);
  line.slider->setRange(low, high);
  line.slider->setPageStep(static_cast<int>(std::max<int64_t>(1, (int64_t{high} - low) / 20)));
  if (!line.low) return;
  const bool numbers = row.texts != Texts::LowHigh && low < high;
  line.low->setText(numbers ? QString::number(low) : lintavo_string("ids_camerapane_low"));
  line.high->setText(numbers ? QString::number(high) : lintavo_string("ids_camerapane_high"));
}

void PropertyGroup::show_values(P p, const V* before) {
  const State& state = states_.at(p);
  for (const Line& line : lines_) {
    const Row& row = line.row;
    if (row.prop != p) continue;
    const int64_t value = state.value[row.part];
    if (line.slider && (!before || value != (*before)[row.part])) {
      const QSignalBlocker blocker(line.slider);
      line.slider->setValue(position_of(value, state.info));
    }
    if (row.kind == Kind::Check) line.button->setChecked(value != 0);
    if (row.kind == Kind::Radio) check_radio(line.button, value == row.value);
    if (!line.slider) continue;
    const QString text = !state.known             ? QString()
                         : row.kind == Kind::Time ? format_exposure_short(static_cast<uint32_t>(state.value[1]))
                         : row.text               ? row.text(value, state.info)
                                                  : QString::number(value);
    if (line.value) line.value->setText(text);
    if (line.button) line.button->setText(text);
  }
}

bool PropertyGroup::holds(const When& when) const {
  const auto found = states_.find(when.prop);
  if (found == states_.end() || !found->second.known) return true;
  const int64_t value = found->second.value[0];
  return value >= 0 && value < 32 && when.values >> value & 1;
}

void PropertyGroup::enable() {
  const uint32_t busy = camera_busy();
  const auto usable = [&](const Row& row) {
    return states_.at(row.prop).info.usable && port()->allows(row.prop, row.part, row.value);
  };
  for (const Line& line : lines_) {
    const Row& row = line.row;
    if (!line.slider && !line.button) continue;
    bool on = port() && holds(row.when) && !(busy & row.not_while);
    if (on && row.kind == Kind::Defaults) {
      on = std::ranges::any_of(lines_, [&](const Line& other) { return other.row.in_defaults && usable(other.row); });
    } else if (on) {
      on = usable(row);
    }
    const bool lacks = port() && row.prop != P::None && !states_.at(row.prop).info.usable;
    // line.value isn't in this list: the user can always read the value, also while an automatic mode changes it and
    // the slider is disabled.
    for (QWidget* const control :
         std::initializer_list<QWidget*>{line.slider, line.button, line.label, line.low, line.high}) {
      if (!control) continue;
      control->setEnabled(on);
      control->setToolTip(lacks ? lintavo_string("ids_camera_lacks") : QString());
    }
    // The caption is grey while the row's setting has no effect. For example, the exposure time of video mode has none
    // in a trigger mode.
    if (line.caption) {
      line.caption->setEnabled(port() && port()->allows(row.prop, row.part, row.value));
      line.button->update();
    }
  }
}

bool PropertyGroup::held(P p) const {
  return std::ranges::any_of(
      lines_, [&](const Line& line) { return line.row.prop == p && line.slider && line.slider->isSliderDown(); });
}

// ---- Writing values to the camera. A write may take a while, and this group may be deleted before the write returns.

void PropertyGroup::write(const Row& row, int64_t value, bool held) {
  if (!port()) return;
  V v = states_.at(row.prop).value;
  v[row.part] = value;
  port()->write(row.prop, v, row.part, held);
  wrote_values(row.prop, v, is_slider(row));
}

void PropertyGroup::write_defaults() {
  uint64_t done = 0;
  for (const Line& line : lines_) {
    const P p = line.row.prop;
    if (!port()) return;
    if (!line.row.in_defaults || done & bit(p)) continue;
    done |= bit(p);
    if (states_.at(p).info.usable) wrote_values(p, port()->reset(p), false);
  }
}

void PropertyGroup::wrote_values(P p, const V& v, bool slider_leads) {
  if (!port()) return;
  State& state = states_.at(p);
  state.value = v;
  state.known = true;
  show_values(p, slider_leads ? &v : nullptr);
  enable();
  wrote(p);
}

void PropertyGroup::released(const Row& row) {
  if (!port()) return;
  port()->released(row.prop, states_.at(row.prop).value);
  follow(row.prop);
}

void PropertyGroup::ask_time(const Row& row) {
  const State& state = states_.at(row.prop);
  const bool whole = row.kind == Kind::WholeTime;
  ui::Modal<ExposureEntry> dialog(this, static_cast<uint32_t>(state.info.min[0]),
                                  static_cast<uint32_t>(state.info.max[0]),
                                  static_cast<uint32_t>(state.value[whole ? 0 : 1]),
                                  whole ? ExposureEntry::Unit::Milliseconds : ExposureEntry::Unit::Microseconds);
  if (dialog.run() != QDialog::Accepted || !port()) return;
  write(row, dialog->time(), false);
  show_values(row.prop, nullptr);
}

}  // namespace panel
