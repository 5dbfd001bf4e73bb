// The classes that program the sensors. If several camera models have the same sensor, its class also holds the
// MemberInfo that they share; each model adds its name and its USB ids.
#pragma once
#include "camlib/models/colour_matrices.h"
#include "camlib/models/gain_codes.h"
#include "camlib/models/usb3cmos/group.h"

struct Usb3Ids {
  const char16_t* name;
  std::array<uint16_t, 2> product, product_usb2;
};
constexpr MemberInfo usb3_member(MemberInfo info, const Usb3Ids& ids) {
  info.name = ids.name;
  info.product = ids.product;
  info.product_usb2 = ids.product_usb2;
  return info;
}
constexpr uint32_t kUsb3CmosFlags = ZENTRIX_FLAG_MAINS | ZENTRIX_FLAG_USB3 | ZENTRIX_FLAG_NO_LOAD_WATCHER;

// The sensor of 2048 x 1534 pixels.
class CUsb3Sensor3M1 : public CUsb3CmosGroup {
 public:
  static constexpr MemberInfo kRecord{
      .flags = kUsb3CmosFlags,
      .max_speed = 2,
      .speed = 2,
      .previews = 2,
      .stills = 2,
      .rows = 2,
      .curve_allowed = true,
      .size = {{{2048, 1534, 1, 1, 0, 28}, {1024, 770, 2, 1, 0, 60}}},
      .pitch = 2.2f,
      .transfer = 0x40000,
      .max_frame = 3144192,
      .exposure = {100, 2000000, 94000},
      .gain = {100, 300, 100},
      .wb = {372, 256, 379},
      .matrix = &kMatrixUsb3Cmos3M1,
      .tone = &kTone3M1,
      .pulse = false,
      .grab = {.rows_per_packet = 128, .still_twice = true},
  };
  CUsb3Sensor3M1(const MemberInfo& info, const CameraOpen& how);

 private:
  bool InitSensor() override;
  void ProgramMode() override;
  void ReinitMode(bool still) override;
  void Standby() override;
  void WriteLineTiming(uint16_t level) override;
  void SetGain(uint16_t percent) override { Write(0x3060, GainCode(percent)); }
  uint16_t GainCode(uint16_t percent) const override { return gain_usb3_3m1(percent); }
  void WriteMode();
  int line_length() const;
};

// The sensor of 2560 x 1922 pixels.
class CUsb3Sensor4M9 : public CUsb3CmosGroup {
 public:
  static constexpr MemberInfo kRecord{
      .flags = kUsb3CmosFlags | ZENTRIX_FLAG_BINSKIP,
      .max_speed = 6,
      .speed = 6,
      .previews = 3,
      .stills = 3,
      .first_index = 1,
      .rows = 5,
      .curve_allowed = true,
      .size = {{{2560, 1922, 1, 1, 1, 15}, {1280, 960, 2, 1, 1, 30}, {640, 480, 4, 1, 1, 102}}},
      .pitch = 2.2f,
      .transfer = 0x50000,
      .max_frame = 4923392,
      .exposure = {50, 2000000, 70000},
      .gain = {100, 300, 100},
      .matrix = &kMatrix5M0,
      .tone = &kTone5M0,
      .pulse = false,
      .grab = {.rows_per_packet = 128},
  };
  CUsb3Sensor4M9(const MemberInfo& info, const CameraOpen& how);

 private:
  bool InitSensor() override;
  void ProgramMode() override;
  void ReinitMode(bool still) override;
  void RewriteMode() override;
  void Standby() override;
  void WriteLineTiming(uint16_t level) override;
  uint32_t ExposedLines(double time) const override;
  void SetGain(uint16_t percent) override { CDirectCmosGroup::SetGain(percent); }
  int blank() const;
};

// The sensors of 3328 x 2548 and 3584 x 2746 pixels.
class CUsb3Sensor9M8 : public CUsb3CmosGroup {
 public:
  struct Mode {
    uint16_t frame;  // length of a frame in lines
    // Length of a line in clocks: at a USB3 port with skipping or with binning, and at a USB2 port.
    uint16_t usb3_skipping, usb3_binning, usb2;
    uint8_t more_rows_usb2;
  };
  using Program = std::array<Mode, 3>;
  static constexpr Program k8M5{{{2800, 3470, 3470, 7800, 2}, {1500, 2040, 3400, 4000, 4}}};
  static constexpr Program k9M8{
      {{3000, 3720, 3720, 8000, 0}, {1600, 2040, 3400, 4200, 0}, {1000, 1200, 1700, 2100, 0}}};
  static constexpr MemberInfo kRecord8M5{
      .flags = kUsb3CmosFlags | ZENTRIX_FLAG_BINSKIP,
      .max_speed = 3,
      .speed = 3,
      .previews = 2,
      .stills = 2,
      .rows = 3,
      .curve_allowed = true,
      .size = {{{3328, 2548, 1, 1, 0, 9}, {1664, 1272, 2, 1, 0, 26}}},
      .pitch = 1.67f,
      .transfer = 0x68000,
      .max_frame = 8490240,
      .exposure = {100, 2000000, 150000},
      .gain = {100, 300, 100},
      .matrix = &kMatrix8M0,
      .tone = &kTone8M0,
      .pulse = false,
      .grab = {.rows_per_packet = 128, .still_twice = true},
  };
  static constexpr MemberInfo kRecord9M8{
      .flags = kUsb3CmosFlags | ZENTRIX_FLAG_BINSKIP,
      .max_speed = 3,
      .speed = 3,
      .previews = 3,
      .stills = 3,
      .rows = 5,
      .curve_allowed = true,
      .size = {{{3584, 2746, 1, 1, 0, 8}, {1792, 1372, 2, 1, 0, 26}, {896, 680, 4, 1, 0, 70}}},
      .pitch = 1.67f,
      .transfer = 0x70000,
      .max_frame = 9845760,
      .exposure = {100, 2000000, 150000},
      .gain = {100, 300, 100},
      .matrix = &kMatrix8M0,
      .tone = &kTone8M0,
      .pulse = false,
      .grab = {.rows_per_packet = 128, .still_twice = true},
  };
  CUsb3Sensor9M8(const MemberInfo& info, const CameraOpen& how, const Program& program);

 private:
  bool InitSensor() override;
  void ReinitMode(bool still) override;
  void RewriteMode() override;
  void Standby() override;
  void WriteLineTiming(uint16_t level) override;
  int MoreRows(uint32_t index) const override { return usb3() ? 0 : program_[index].more_rows_usb2; }
  void WriteMode();
  int line_length() const;
  const Program& program_;
};

// The sensor of 4096 x 3286 pixels. It has two revisions, each with its own USB product id. The second revision has an
// FPGA that cuts off four columns.
class CUsb3Sensor13M5 : public CUsb3CmosGroup {
 public:
  static constexpr MemberInfo kRecord{
      .flags = kUsb3CmosFlags | ZENTRIX_FLAG_BINSKIP,
      .max_speed = 3,
      .speed = 3,
      .previews = 3,
      .stills = 3,
      .rows = 5,
      .curve_allowed = true,
      .size = {{{4096, 3286, 1, 1, 0, 7}, {2048, 1644, 2, 1, 0, 22}, {1024, 822, 4, 1, 0, 60}}},
      .pitch = 1.4f,
      .transfer = 0x80000,
      .max_frame = 13464064,
      .exposure = {100, 2000000, 85000},
      .gain = {100, 300, 100},
      .matrix = &kMatrix13M5,
      .tone = &kTone13M5,
      .pulse = false,
      .grab = {.rows_per_packet = 128, .still_twice = true},
  };
  CUsb3Sensor13M5(const MemberInfo& info, const CameraOpen& how);
  bool StartSensor(uint32_t index) override;

 private:
  bool InitSensor() override;
  void ReinitMode(bool still) override;
  void RewriteMode() override;
  void Standby() override;
  void WriteLineTiming(uint16_t level) override;
  void WriteMode();
  int run() const { return has_second_id() ? 0x001E : 0x10DE; }  // returns what to write to kRun to start the sensor
};

// The sensor of 4912 x 3684 pixels, behind an FPGA that cuts off four columns and two rows.
class CUsb3Sensor18M1 : public CUsb3CmosGroup {
 public:
  CUsb3Sensor18M1(const MemberInfo& info, const CameraOpen& how);
  void StopSensor() override;
  HRESULT GetTemperature(int16_t* tenths) override;

 protected:
  bool AfterOpen() override;
  bool InitSensor() override;
  void ReinitMode(bool still) override;
  void RewriteMode() override { WriteMode(); }
  void Standby() override;
  void WriteLineTiming(uint16_t level) override;
  void SetGain(uint16_t percent) override;
  uint16_t GainCode(uint16_t percent) const override { return gain_18m1(percent, mode() == 0); }

  bool WaitForSensor(int reads, uint32_t pause);
  void WriteSetUp();
  void WriteLine(int length, double clocks);
  int read_mode() const;
  bool double_clock() const { return double_clock_; }

 private:
  void WriteMode();
  std::atomic<bool> double_clock_{false};
};

// The sensor of CUsb3Sensor18M1 behind an FPGA that has an image processor and cuts regions. The sensor's registers are
// reached through this FPGA.
class CUsb3SensorIsp18M1 : public CUsb3Sensor18M1 {
 public:
  CUsb3SensorIsp18M1(const MemberInfo& info, const CameraOpen& how);
  // Unlike the base class, this function writes no line timing, since InitSensor has already written it with the
  // window.
  bool StartSensor(uint32_t index) override { return CLargeCmosGroup::StartSensor(index); }
  HRESULT get_FpgaVersion(char version[16]) override;
  RawRect NormalizeRoi(const RawRect& wanted) const override;
  void WriteRoi(const RawRect& region) override;

 private:
  bool AfterOpen() override;
  bool InitSensor() override;
  void ReinitMode(bool still) override;
  void RewriteMode() override;
  void WriteLineTiming(uint16_t level) override;
  void SetExposureTime(uint32_t time) override;
  void SetSensorBitDepth(bool high) override;
  void Program();
  void WriteReadMode() { Write(kReadMode, 0x4000 + read_mode()); }
  void WriteWindow(const RawRect& window);
  std::atomic<int> height_{3684};  // height of the window
};
