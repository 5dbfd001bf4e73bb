// USB2 cameras without an FPGA: the controller writes the sensor's registers and passes its 8-bit pixels on as they
// are.
#pragma once
#include "camlib/models/plhlper.h"

class CUsb2CmosGroup : public PLHlper<CEzusbCmos> {
 public:
  using PLHlper::PLHlper;
  // Even columns and rows: the pattern of the colours stays.
  RawRect NormalizeRoi(const RawRect& r) const override {
    return {r.left & ~1, r.top & ~1, (r.right + 1) & ~1, (r.bottom + 1) & ~1};
  }
  // The line timing belongs to the window: both are written before the next frame.
  void SetSpeed(uint16_t level, bool force) override;
};
