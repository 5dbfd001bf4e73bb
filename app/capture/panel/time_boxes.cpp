#include "app/capture/panel/time_boxes.h"

#include <QGridLayout>

#include "app/capture/panel/exposure_scale.h"
#include "lintavo/lintavo.h"
#include "ui/ask.h"
#include "ui/number_box.h"

namespace panel {
namespace {

struct Unit {
  const char* name;
  uint32_t length;  // length of the box's unit in microseconds
  int most;
};
constexpr Unit kUnits[] = {{"hours", kHour, 9},
                           {"minutes", kMinute, 59},
                           {"seconds", 1000000, 59},
                           {"milliseconds", 1000, 999},
                           {"microseconds", 1, 999}};

}  // namespace

TimeBoxes::TimeBoxes(bool with_hours, QWidget* parent) : Named(parent) {
  auto* const grid = new QGridLayout(this);
  grid->setContentsMargins({});
  grid->setHorizontalSpacing(2);
  grid->setVerticalSpacing(0);
  for (size_t i = with_hours ? 0 : 1; i < boxes_.size(); ++i) {
    ui::NumberBox* const box = boxes_[i] = add<ui::NumberBox>(kUnits[i].name, 0, kUnits[i].most);
    const int column = static_cast<int>(i) - (with_hours ? 0 : 1);
    QLabel* const unit = label(box);
    if (kUnits[i].length == 1) {
      unit->setText(lintavo_string("ids_us"));
      unit->setBuddy(box);
    }
    grid->addWidget(unit, 0, column, Qt::AlignHCenter);
    grid->addWidget(box, 1, column);
    connect(box, &ui::NumberBox::edited, this, &TimeBoxes::edited);
  }
  setFocusProxy(boxes_[with_hours ? 0 : 1]);
  localise("IDD_EXPOSURETIME");
}

void TimeBoxes::set_range(uint32_t minimum, uint32_t maximum) {
  minimum_ = minimum;
  maximum_ = maximum;
  if (boxes_[0]) boxes_[0]->setEnabled(maximum >= kHour);
}

void TimeBoxes::set_time(uint32_t time) {
  for (size_t i = 0; i < boxes_.size(); ++i) {
    if (!boxes_[i]) continue;
    const uint32_t length = kUnits[i].length;
    if (length >= kMinute && maximum_ < length) {
      boxes_[i]->set_empty();
    } else {
      boxes_[i]->set_number(time / length);
      time %= length;
    }
  }
}

std::optional<uint32_t> TimeBoxes::time(bool quiet) {
  int64_t time = 0;
  for (size_t i = boxes_.size(); i-- > 0;) {
    if (!boxes_[i] || boxes_[i]->empty()) continue;
    const auto number = boxes_[i]->number();
    if (!number || *number < 0) {
      if (!quiet) tell_time_invalid(boxes_[i]);
      return {};
    }
    time += *number * kUnits[i].length;
  }
  if (time >= minimum_ && time <= maximum_) return static_cast<uint32_t>(time);
  if (!quiet) tell_time_out_of_range(this, minimum_, maximum_);
  return {};
}

void tell_time_invalid(QWidget* box) {
  box->setFocus();
  ui::ask(box, lintavo_string("ids_camerapane_timeinvalid"), ui::Ask::Information);
}
void tell_time_out_of_range(QWidget* parent, uint32_t minimum, uint32_t maximum) {
  ui::ask(parent,
          format_text(lintavo_string("ids_camerapane_timeinoutofrange"), format_exposure_short(minimum),
                      format_exposure_short(maximum)),
          ui::Ask::Information);
}

}  // namespace panel
