// An exposure time in boxes for hours, minutes, seconds, milliseconds and microseconds.
#pragma once
#include <array>
#include <cstdint>
#include <optional>

#include "ui/form.h"

namespace ui {
class NumberBox;
}

namespace panel {

constexpr uint32_t kMinute = 60000000, kHour = 60u * kMinute;

class TimeBoxes final : public ui::Form {
  Q_OBJECT
 public:
  TimeBoxes(bool with_hours, QWidget* parent);

  // Sets the range of the camera's exposure times, in microseconds. The box for hours or minutes stays empty if
  // `maximum` is shorter than an hour or a minute.
  void set_range(uint32_t minimum, uint32_t maximum);
  void set_time(uint32_t);
  // Returns the time in the boxes, or nothing if it isn't a time within the range. In this case the user is told,
  // unless `quiet` is set.
  std::optional<uint32_t> time(bool quiet);

 signals:
  void edited();

 private:
  std::array<ui::NumberBox*, 5> boxes_{};  // boxes in the order of their units, from hours to microseconds
  uint32_t minimum_ = 0, maximum_ = 0;
};

// These functions tell the user that a typed time is wrong. The first one also gives `box` the focus.
void tell_time_invalid(QWidget* box);
void tell_time_out_of_range(QWidget* parent, uint32_t minimum, uint32_t maximum);

}  // namespace panel
