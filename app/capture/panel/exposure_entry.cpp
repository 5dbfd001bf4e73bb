#include "app/capture/panel/exposure_entry.h"

#include <QHBoxLayout>
#include <QVBoxLayout>

#include "app/capture/panel/exposure_scale.h"
#include "app/capture/panel/time_boxes.h"
#include "lintavo/lintavo.h"
#include "ui/ask.h"
#include "ui/number_box.h"

namespace panel {

ExposureEntry::ExposureEntry(QWidget* parent, uint32_t minimum, uint32_t maximum, uint32_t time, Unit unit)
    : ui::Dialog(parent),
      minimum_(minimum),
      maximum_(maximum),
      unit_(unit == Unit::Milliseconds ? 1000 : 1),
      time_(time) {
  auto* const rows = new QVBoxLayout(this);
  rows->setSizeConstraint(QLayout::SetFixedSize);
  if (unit == Unit::Milliseconds || maximum <= kMinute) {
    milliseconds_ = add<ui::NumberBox>("milliseconds", minimum, maximum, unit == Unit::Milliseconds ? 0 : 3);
    milliseconds_->set_number(time);
    milliseconds_->setMinimumWidth(220);
    auto* const line = new QHBoxLayout;
    line->addWidget(milliseconds_, 1);
    line->addWidget(label(milliseconds_));
    rows->addLayout(line);
    milliseconds_->setFocus();
    milliseconds_->selectAll();
  } else {
    boxes_ = add<TimeBoxes>("time", maximum > kHour);
    boxes_->set_range(minimum, maximum);
    boxes_->set_time(time);
    rows->addWidget(boxes_);
    boxes_->setFocus(Qt::TabFocusReason);
  }
  auto* const range = add<QLabel>("range");
  rows->addWidget(range);
  rows->addWidget(add_buttons());
  localise("IDD_EXPOSURETIME");
  const auto text = [&](uint32_t time) {
    return boxes_ ? format_exposure_short(time) : QString::number(time * unit_ / 1000.0, 'f', unit_ == 1 ? 3 : 0);
  };
  range->setText(format_text(boxes_ ? "%s: [%s, %s]" : "%s: [%s, %s] ms", lintavo_string("ids_camerapane_range"),
                             text(minimum), text(maximum)));
}

std::optional<uint32_t> ExposureEntry::ParseTime() {
  if (boxes_) return boxes_->time(false);
  const auto time = milliseconds_->number();
  if (time && *time >= minimum_ && *time <= maximum_) return static_cast<uint32_t>(*time);
  milliseconds_->setFocus();
  if (time) {
    tell_time_out_of_range(this, minimum_ * unit_, maximum_ * unit_);
  } else if (milliseconds_->empty()) {
    ui::ask(this, lintavo_string("ids_camerapane_timeempty"), ui::Ask::Information);
  } else {
    tell_time_invalid(milliseconds_);
  }
  return {};
}

void ExposureEntry::accept() {
  const auto time = ParseTime();
  if (!time) return;
  time_ = *time;
  ui::Dialog::accept();
}

}  // namespace panel
