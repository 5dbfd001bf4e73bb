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
#include <vector>

#include "app/capture/panel/exposure_entry.h"
#include "app/capture/panel/exposure_scale.h"
#include "ui/modal.h"

namespace panel {
namespace {

bool is_slider(const Row& row) {
  return row.kind == Kind::Slider || row.kind == Kind::Time;
}

// Shows the exposure time as plain text, and as a button while the mouse is over it.
class CExposureButton final : public QPushButton {
 public:
  explicit CExposureButton(QWidget* parent) : QPushButton(parent) { setAttribute(Qt::WA_Hover); }
  QSize sizeHint() const override {
    return {fontMetrics().horizontalAdvance(text()) + 12, fontMetrics().height() + 2};
  }

 protected:
  void paintEvent(QPaintEvent* event) override {
    if (isEnabled() && (underMouse() || hasFocus())) return QPushButton::paintEvent(event);
    QPainter painter(this);
    painter.setPen(palette().color(QPalette::Active, QPalette::WindowText));  // automatic exposure is watched here
    painter.drawText(rect(), Qt::AlignRight | Qt::AlignVCenter, text());
  }
};

// Rows that stand side by side.
bool share_line(const Row& a, const Row& b) {
  const auto push = [](const Row& row) { return row.kind == Kind::Push || row.kind == Kind::Defaults; };
  if (a.kind == Kind::Radio && b.kind == Kind::Radio) return a.prop == b.prop && a.part == b.part;
  return push(a) && push(b);
}

void set_slider(QSlider* slider, int position) {
  const QSignalBlocker blocker(slider);
  slider->setValue(position);
}

}  // namespace

PropertyGroup::PropertyGroup(const GroupSpec& spec) : spec_(spec) {
  setObjectName(spec.name);
  auto* const lines = new QVBoxLayout(this);
  QHBoxLayout* line = nullptr;
  QButtonGroup* radios = nullptr;
  const Row* before = nullptr;
  for (const Row& row : spec.rows) {
    for (const P p : {row.prop, row.when.prop}) {
      if (p != P::None) states_[p];
    }
    const bool side_by_side = before && share_line(*before, row);
    if (!side_by_side && !is_slider(row)) {
      line = new QHBoxLayout;
      lines->addLayout(line);
      radios = row.kind == Kind::Radio ? new QButtonGroup(this) : nullptr;
    }
    switch (row.kind) {
      case Kind::Slider:
      case Kind::Time:
        make_slider(row, *lines);
        break;
      case Kind::Check: {
        auto* const box = add<QCheckBox>(row.id);
        line->addWidget(box);
        connect(box, &QCheckBox::clicked, this, [this, &row](bool on) { write(row, on, false); });
        break;
      }
      case Kind::Radio: {
        auto* const button = add<QRadioButton>(row.id);
        radios->addButton(button);
        line->addWidget(button, 1);
        connect(button, &QRadioButton::clicked, this, [this, &row] { write(row, row.value, false); });
        break;
      }
      case Kind::Push:
      case Kind::Defaults: {
        auto* const button = add<QPushButton>(row.id);
        line->addWidget(button, 1);
        connect(button, &QPushButton::clicked, this,
                [this, &row] { row.kind == Kind::Defaults ? write_defaults() : write(row, row.value, false); });
        break;
      }
      case Kind::Title:
        line->addWidget(add<QLabel>(row.id));
        break;
      case Kind::Note: {
        auto* const text = add<QLabel>(row.id);
        text->setWordWrap(true);
        line->addWidget(text, 1);
        break;
      }
    }
    before = &row;
  }
  localise(spec.key);
  Refresh();
}

void PropertyGroup::make_slider(const Row& row, QBoxLayout& lines) {
  auto* const head = new QHBoxLayout;
  head->addWidget(label(row.id), 1);
  if (row.kind == Kind::Time) {
    auto* const button = add<CExposureButton>(row.shown_id);
    head->addWidget(button);
    connect(button, &QPushButton::clicked, this, [this, &row] { ask_time(row); });
  } else {
    head->addWidget(add<QLabel>(row.shown_id));
  }
  auto* const slider = add<QSlider>(row.id, Qt::Horizontal);
  auto* const both = new QVBoxLayout;
  both->setSpacing(0);
  both->addLayout(head);
  both->addWidget(slider);
  lines.addLayout(both);
  connect(slider, &QSlider::valueChanged, this, [this, slider, &row](int position) {
    const Info& info = states_.at(row.prop).info;
    const int64_t value = row.kind == Kind::Slider ? position
                                                   : exposure_slider_time(position, static_cast<uint32_t>(info.min[0]),
                                                                          static_cast<uint32_t>(info.max[0]));
    write(row, value, slider->isSliderDown());
  });
  connect(slider, &QSlider::sliderReleased, this, [this, &row] { released(row); });
}

// ---- From the camera

void PropertyGroup::Refresh() {
  if (!port()) {
    for (const Row& row : spec_.rows) {
      if (row.kind == Kind::Slider) at<QLabel>(row.shown_id)->clear();
      if (row.kind == Kind::Time) at<QPushButton>(row.shown_id)->setText({});
    }
    return enable();
  }
  for (auto& [p, state] : states_) {
    state.info = port()->info(p);
    if (held(p)) continue;
    read(p);
    for (const Row& row : spec_.rows) {
      if (row.prop == p && is_slider(row)) set_range(row);
    }
    show(p, nullptr);
  }
  enable();
}

void PropertyGroup::OnCameraFlags(bool, uint32_t flag) {
  flag&(kNoticeVideoSize | kNoticeSourceDialog) ? Refresh() : enable();
}

void PropertyGroup::changed(P p) {
  if (spec_.reload_on & bit(p)) return Refresh();
  if (states_.contains(p) && !held(p)) follow(p);
}

void PropertyGroup::read(P p) {
  State& state = states_.at(p);
  state.known = port()->read(p, state.value);
  if (!state.known) state.value = state.info.def;
}

void PropertyGroup::follow(P p) {
  if (!port()) return;
  const V before = states_.at(p).value;
  read(p);
  show(p, &before);
  enable();
}

void PropertyGroup::set_range(const Row& row) {
  const auto& [min, max] = std::pair(states_.at(row.prop).info.min, states_.at(row.prop).info.max);
  auto* const slider = at<QSlider>(row.id);
  const QSignalBlocker blocker(slider);
  if (row.kind == Kind::Slider) {
    slider->setRange(static_cast<int>(min[row.part]), static_cast<int>(max[row.part]));
  } else {
    const SliderRange range = exposure_slider_range(static_cast<uint32_t>(min[0]), static_cast<uint32_t>(max[0]));
    slider->setRange(range.low, range.high);
  }
  slider->setPageStep(std::max(1, (slider->maximum() - slider->minimum()) / 20));
}

void PropertyGroup::show(P p, const V* before) {
  const State& state = states_.at(p);
  for (const Row& row : spec_.rows) {
    if (row.prop != p) continue;
    const int64_t value = state.value[row.part];
    const bool moves = !before || value != (*before)[row.part];
    switch (row.kind) {
      case Kind::Slider:
        if (moves) set_slider(at<QSlider>(row.id), static_cast<int>(value));
        at<QLabel>(row.shown_id)->setText(row.text ? row.text(value, state.info) : QString::number(value));
        break;
      case Kind::Time:
        if (moves) {
          set_slider(at<QSlider>(row.id),
                     exposure_slider_position(static_cast<uint32_t>(value), static_cast<uint32_t>(state.info.min[0]),
                                              static_cast<uint32_t>(state.info.max[0])));
        }
        at<QPushButton>(row.shown_id)->setText(format_exposure_short(static_cast<uint32_t>(state.value[1])));
        break;
      case Kind::Check:
        at<QCheckBox>(row.id)->setChecked(value != 0);
        break;
      case Kind::Radio:
        at<QRadioButton>(row.id)->setChecked(value == row.value);
        break;
      default:
        break;
    }
  }
}

bool PropertyGroup::holds(const When& when) const {
  if (when.prop == P::None) return true;
  const auto found = states_.find(when.prop);
  return found == states_.end() || !found->second.known || when.values >> found->second.value[0] & 1;
}

void PropertyGroup::enable() {
  const uint32_t mask = camera_context().mask;
  const bool acts = camera_pane().trigger().state != 0;
  const auto usable = [&](const Row& row) { return states_.at(row.prop).info.usable; };
  for (const Row& row : spec_.rows) {
    if (row.kind == Kind::Title || row.kind == Kind::Note) continue;
    bool on = port() && holds(row.when) && !(row.not_while && (acts || mask & row.not_while));
    if (on && row.kind == Kind::Defaults) {
      on = std::ranges::any_of(spec_.rows, [&](const Row& other) { return other.in_defaults && usable(other); });
    } else if (on) {
      on = usable(row);
    }
    at(row.id)->setEnabled(on);
    if (row.kind == Kind::Time) at(row.shown_id)->setEnabled(on);
  }
}

bool PropertyGroup::held(P p) const {
  return std::ranges::any_of(spec_.rows, [&](const Row& row) {
    return row.prop == p && is_slider(row) && at<QSlider>(row.id)->isSliderDown();
  });
}

// ---- To the camera. It may be gone when a write returns.

void PropertyGroup::write(const Row& row, int64_t value, bool held) {
  if (!port()) return;
  V v = states_.at(row.prop).value;
  v[row.part] = value;
  port()->write(row.prop, v, row.part, held);
  wrote_values(row.prop, v, held || is_slider(row));
}

void PropertyGroup::write_defaults() {
  std::vector<P> done;
  for (const Row& row : spec_.rows) {
    if (!port()) return;
    if (!row.in_defaults || std::ranges::count(done, row.prop)) continue;
    done.push_back(row.prop);
    const Info& info = states_.at(row.prop).info;
    if (!info.usable) continue;
    V v = info.def;
    port()->write(row.prop, v, -1, false);
    wrote_values(row.prop, v, false);
  }
}

void PropertyGroup::wrote_values(P p, const V& v, bool slider_leads) {
  if (!port()) return;
  State& state = states_.at(p);
  state.value = v;
  state.known = true;
  show(p, slider_leads ? &v : nullptr);
  enable();
  if (wrote) wrote(p);
}

void PropertyGroup::released(const Row& row) {
  if (!port()) return;
  port()->released(row.prop, states_.at(row.prop).value);
  follow(row.prop);
}

void PropertyGroup::ask_time(const Row& row) {
  const State& state = states_.at(row.prop);
  ui::Modal<ExposureEntry> dialog(this, static_cast<uint32_t>(state.info.min[0]),
                                  static_cast<uint32_t>(state.info.max[0]), static_cast<uint32_t>(state.value[1]));
  if (dialog.run() != QDialog::Accepted || !port()) return;
  write(row, dialog->time(), false);
  show(row.prop, nullptr);
}

}  // namespace panel
