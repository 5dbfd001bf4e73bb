#include "camlib/models/usb3cmos/group.h"

#include <algorithm>

CUsb3CmosGroup::CUsb3CmosGroup(const MemberInfo& info, const CameraOpen& how, const DirectCmosSensor& sensor, int lost)
    : CLargeCmosGroup(info, how, sensor), lost_(lost) {
  can_recover_ = true;
}

bool CUsb3CmosGroup::has_second_id() const {
  return product_id() == info().product[1] || product_id() == info().product_usb2[1];
}

// ---- Opening, starting and stopping

bool CUsb3CmosGroup::AfterOpen() {
  Pause(50);
  return true;
}

bool CUsb3CmosGroup::StartSensor(uint32_t index) {
  if (!CLargeCmosGroup::StartSensor(index)) return false;
  ProgramMode();
  RewriteTiming();
  extra_byte_ = has_extra_byte_ && GetRevision() > 2;
  return true;
}

void CUsb3CmosGroup::StopSensor() {
  WriteControl(0);
  Pause(10);
  Standby();
  Close();
}

void CUsb3CmosGroup::RecoverFromError(int code) {
  if (code != kGrabRecoverable || !is_opened()) return;
  ResetPort();
  Pause(50);
  if (!InitSensor()) return;
  ProgramMode();
  RewriteTiming();
  ApplyGain();
  if (has(ZENTRIX_FLAG_ISP)) {
    isp_send_to_camera(pipeline().get());
    SendRectsToIsp();
  }
  // The reset has set the full window, so the smaller one must be written again.
  if (sensor_window() != RawRect{}) mark_roi_pending();
  WriteControl(3);  // starts the stream again, which ended when the port was reset
}

// ---- Frames and exposure

int CUsb3CmosGroup::GrabFrame(CameraBuffer& slot, uint32_t index, platform::Event* stop, bool still) {
  MemberInfo::Grab how = info().grab;
  how.extra += static_cast<uint16_t>(info().size[index].width * MoreRows(index) + extra_byte_);
  return ReadFrame(slot, index, stop, how, still);
}

void CUsb3CmosGroup::WriteLineLength(int length) {
  platform::Lock guard(sensor_lock());
  Write(kLine, length);
  KeepLine(length);
}

uint32_t CUsb3CmosGroup::ExposedLines(double time) const {
  return static_cast<uint32_t>(std::max(time * megahertz_ - lost_, 0.0) / line());
}

void CUsb3CmosGroup::SetExposureTime(uint32_t time) {
  CLargeCmosGroup::SetExposureTime(time);
  if (keeps_long_lines_) KeepLine(present_line());
}
