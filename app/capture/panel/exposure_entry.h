// Asks for an exposure time in microseconds: in milliseconds, or in boxes for minutes and hours where the camera can
// expose so long. Stands for CExposureTimeDlg, CExposureTimeMDlg and CExposureTimeHDlg.
#pragma once
#include <cstdint>

#include "ui/form.h"

namespace panel {

class ExposureEntry : public ui::Dialog {
 public:
  ExposureEntry(QWidget* parent, uint32_t minimum, uint32_t maximum, uint32_t time);
  uint32_t time() const { return static_cast<uint32_t>(entered()); }  // after OK
  void accept() override;                                             // not with a time out of range

 private:
  int64_t entered() const;

  const uint32_t minimum_, maximum_;
};

}  // namespace panel
