// Asks for an exposure time: in milliseconds, or in boxes for minutes and hours if the camera can expose that long.
#pragma once
#include <cstdint>
#include <optional>

#include "ui/form.h"

namespace ui {
class NumberBox;
}

namespace panel {

class TimeBoxes;

class ExposureEntry : public ui::Dialog {
 public:
  enum class Unit { Microseconds, Milliseconds };  // the unit of all times that this dialog gets and returns
  ExposureEntry(QWidget* parent, uint32_t minimum, uint32_t maximum, uint32_t time, Unit = Unit::Microseconds);
  uint32_t time() const { return time_; }  // returns the chosen time after OK
  void accept() override;                  // keeps the dialog open if the text isn't a time within the range

 private:
  std::optional<uint32_t> ParseTime();

  const uint32_t minimum_, maximum_, unit_;  // range of the time, and the dialog's unit in microseconds
  uint32_t time_;
  ui::NumberBox* milliseconds_ = nullptr;  // the dialog has either this box or boxes_; the other is null
  TimeBoxes* boxes_ = nullptr;
};

}  // namespace panel
