// The sensor of 1280 x 1024 pixels. Its registers lie in two pages.
#include "camlib/models/gain_codes.h"
#include "camlib/models/usb2cmos/sensors.h"

namespace {

enum Register : uint16_t {
  kRows = 3,
  kColumns = 4,
  kHorizontalBlank = 5,
  kExposure = 9,
  kReset = 13,
  kReadMode = 0x20,
  kGain = 43,
  kPage = 0xF0,
};

constexpr DirectCmosSensor kSensor{
    .exposure = kExposure,
    .gain = kGain,
    .next_gain = 1,
    .gain_code = gain_1m3,
    .second = 1.41,
    .third = 1.38,
};
struct Mode {
  int read_mode, blank;
  uint16_t rows_per_packet;
} constexpr kModes[] = {{0, 388, 256}, {12, 1028, 128}, {48, 1348, 64}};

}  // namespace

CUsb2Sensor1M3::CUsb2Sensor1M3(const MemberInfo& info, const CameraOpen& how) : CDirectCmosGroup(info, how, kSensor) {
  megahertz_ = 24;
  read_request_ = 0x12;
  write_request_ = 0x13;
}

bool CUsb2Sensor1M3::InitSensor() {
  LoadRegisterTable({{kPage, 0},    {kReset, 9},    {kPause, 50},    {kReset, 41}, {kPause, 50},  {kReset, 8},
                     {kPause, 100}, {0x30, 0x0400}, {0x5F, 0},       {kPage, 1},   {6, 0x0010},   {0x3A, 0x0600},
                     {0x9B, 5634},  {0x4C, 1},      {0x4D, 1},       {kPage, 0},   {0xC8, 40715}, {kPage, 0},
                     {1, 8},        {kRows, 1024},  {kColumns, 1280}});
  LoadRegisterTable({{kReadMode, kModes[mode()].read_mode}, {kHorizontalBlank, kModes[mode()].blank}});
  RewriteTiming();
  Pause(400);
  WriteControl(3);
  return true;
}

void CUsb2Sensor1M3::StopSensor() {
  LoadRegisterTable({{kPage, 0}, {kReset, 1}});
  Close();
}

void CUsb2Sensor1M3::WriteLineTiming(uint16_t level) {
  VendorOrClassRequest({.in = false, .request = kRequestRead, .index = static_cast<uint16_t>(level ? 3 : 2)});
  KeepLine(level ? 1676 : 3352);
}

void CUsb2Sensor1M3::SetExposureTime(uint32_t time) {
  Write(kPage, 0);
  CDirectCmosGroup::SetExposureTime(time);
}

void CUsb2Sensor1M3::SetGain(uint16_t percent) {
  Write(kPage, 0);
  CDirectCmosGroup::SetGain(percent);
}

int CUsb2Sensor1M3::GrabFrame(CameraBuffer& slot, uint32_t index, platform::Event* stop, bool) {
  return ReadFrame(slot, index, stop, {.rows_per_packet = kModes[index].rows_per_packet});
}
