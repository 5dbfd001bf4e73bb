// What the sensors from 8 megapixels on have in common.
#include "camlib/models/usb2cmos/sensors.h"

// What is written meanwhile takes effect together, and nobody else writes.
class CUsb2LargeSensor::Hold {
 public:
  explicit Hold(CUsb2LargeSensor& sensor) : sensor_(sensor), guard_(sensor.lock()) { sensor_.Write(kHold, 0x100); }
  ~Hold() { sensor_.Write(kHold, 0); }

 private:
  static constexpr int kHold = 0x0104;
  CUsb2LargeSensor& sensor_;
  std::lock_guard<std::recursive_mutex> guard_;
};

void CUsb2LargeSensor::StopSensor() {
  LoadRegisterTable({{kReset, 0x100}, {kPause, 100}});
  Close();
}

void CUsb2LargeSensor::WritePll(const Pll& pll) {
  Write(kStream, 0);
  {
    Hold hold(*this);
    const uint16_t* value = pll.data();
    for (const int reg : {0x0300, 0x0302, 0x0308, 0x030A, 0x0304, int{kMultiplier}}) Write(reg, *value++);
  }
  Pause(20);
}

void CUsb2LargeSensor::WriteReadout(const RawRect& region, const Readout& readout) {
  const RawRect r = window(region);
  const int step = 1 << mode(), last = increment();
  const auto& [column, row] = readout.first;
  Hold hold(*this);
  LoadRegisterTable({{0x0344, column + r.left * step},
                     {0x0348, column + r.right * step - last + readout.more},
                     {0x0346, row + r.top * step},
                     {0x034A, row + r.bottom * step - last},
                     {0x3040, readout.mode}});
  if (readout.timing) Write(0x3016, readout.timing);
  LoadRegisterTable({{0x0400, 0},  // no scaling
                     {0x0404, 16},
                     {0x034C, r.width() + readout.more},
                     {0x034E, r.height()},
                     {0x300A, readout.frame}});
  if (readout.line) Write(kLine, readout.line);
}

void CUsb2LargeSensor::SetGain(uint16_t percent) {
  Hold hold(*this);
  CUsb2CmosGroup::SetGain(percent);
}
