// USB3 cameras with a Sony sensor behind an FPGA, which makes the frame: lines, window, depth. The sensor's registers
// are reached through it or over I2C.
#pragma once
#include "camlib/models/exposure.h"
#include "camlib/models/plhlper.h"

class CUsb3SonyGroup : public PLHlper<CEzusbSony> {
 public:
  CUsb3SonyGroup(const MemberInfo& info, const CameraOpen& how, uint16_t identity, int line)
      : PLHlper(info, how), identity_(identity), line_(line) {}
  HRESULT get_FpgaVersion(char version[16]) override;

 protected:
  bool AfterOpen() override;  // until the FPGA gives its identity
  void SetSensorBitDepth(bool high) override;

  void WritePage(uint8_t page, uint8_t reg, uint8_t value);  // of the sensor, through the FPGA
  void WriteGate(uint16_t value);                            // 0: no frames
  void WriteLine(int length);                                // in clocks
  void WriteFrameLength(uint32_t lines);
  int line() const { return line_; }
  bool is_usb3() { return has(ZENTRIX_FLAG_USB3); }

 private:
  const uint16_t identity_;
  std::atomic<int> line_;
};
