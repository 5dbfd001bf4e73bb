#include "camlib/models/usb3cmos/group.h"

#include <algorithm>

#include "camlib/models/exposure.h"

CUsb3CmosGroup::CUsb3CmosGroup(const MemberInfo& info, const CameraOpen& how, const DirectCmosSensor& sensor, int lost)
    : CLargeCmosGroup(info, how, sensor), lost_(lost) {
  can_recover_ = true;
}

bool CUsb3CmosGroup::has_second_id() const {
  return product_id() == info().product[1] || product_id() == info().product_usb2[1];
}

// ---- Life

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
  if (sensor_window() != RawRect{}) mark_roi_pending();  // the sensor has its full window again
  WriteControl(3);                                       // the reset has ended the stream
}

// ---- Frames and exposure

int CUsb3CmosGroup::GrabFrame(CameraBuffer& slot, uint32_t index, platform::Event* stop, bool still) {
  MemberInfo::Grab how = info().grab;
  how.extra += static_cast<uint16_t>(info().size[index].width * MoreRows(index) + extra_byte_);
  return ReadFrame(slot, index, stop, how, still);
}

void CUsb3CmosGroup::WriteLineLength(int length) {
  const auto guard = lock_sensor();
  Write(kLine, length);
  KeepLine(length);
}

void CUsb3CmosGroup::KeepLine(int length) {
  line_ = written_line_ = static_cast<uint32_t>(length);
}

void CUsb3CmosGroup::SetExposureTime(uint32_t time) {
  time = std::clamp(time, info().exposure.minimum, info().exposure.maximum);
  const LineTiming t = doubled_lines(static_cast<uint64_t>(std::max(time * clocks_ - lost_, 0.0)), line_);
  if (t.line != written_line_) {
    written_line_ = t.line;
    Write(kLine, static_cast<int>(t.line));
  }
  Write(kExposure, static_cast<int>(t.rows));
  if (keeps_long_lines_) line_ = t.line;
}
