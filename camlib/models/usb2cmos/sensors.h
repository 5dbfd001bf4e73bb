// The classes that program the sensors. A Program holds the clocks and the line timing of one family of cameras. In
// this file a level is a speed level, a mode is the index of a picture size, and a blank is the blanking time: the time
// without pixels at the end of each line or frame.
#pragma once

#include "camlib/models/direct_cmos.h"
#include "camlib/models/gain_codes.h"
#include "platform/mutex.h"

// The sensor of 640 x 480 pixels.
class CUsb2Sensor0M3 : public CDirectCmosGroup {
 public:
  CUsb2Sensor0M3(const MemberInfo& info, const CameraOpen& how);
  void StopSensor() override;

 private:
  bool InitSensor() override;
  void WriteLineTiming(uint16_t level) override;
  int GrabFrame(CameraBuffer& slot, uint32_t index, platform::Event* stop, bool still) override;
};

// The sensor of 1280 x 960 pixels, with exposures of many minutes.
class CUsb2SensorE1M2 : public CDirectCmosGroup {
 public:
  CUsb2SensorE1M2(const MemberInfo& info, const CameraOpen& how);
  void StopSensor() override;
  void RestartStream() override;
  void WriteRoi(const RawRect& region) override;

 private:
  bool InitSensor() override;
  void SetExposureTime(uint32_t time) override;
  void SetGain(uint16_t percent) override;
  uint16_t GainCode(uint16_t percent) const override { return gain_e1m2(percent); }
  void WriteClock(uint32_t time);

  // These fields change only under the sensor's lock.
  int width_ = 0, written_line_ = 0;
  bool slow_ = false;  // whether the clock is slowed down, for the longest exposures
};

// The sensor of 1280 x 1024 pixels.
class CUsb2Sensor1M3 : public CDirectCmosGroup {
 public:
  CUsb2Sensor1M3(const MemberInfo& info, const CameraOpen& how);
  void StopSensor() override;

 private:
  bool InitSensor() override;
  void WriteLineTiming(uint16_t level) override;
  void SetExposureTime(uint32_t time) override;
  void SetGain(uint16_t percent) override;
  int GrabFrame(CameraBuffer& slot, uint32_t index, platform::Event* stop, bool still) override;
};

// The sensor of 2048 x 1536 pixels.
class CUsb2Sensor3M1 : public CDirectCmosGroup {
 public:
  struct Blank {
    uint16_t horizontal, vertical;
  };
  struct Level {
    uint16_t divider;  // divider of the pixel clock: 1, 2 or 4
    Blank blank[3];    // blanking times of lines and frames, for each mode
  };
  using Program = std::array<Level, 6>;
  static const Program kQuick;
  // At the third size, the left and right edges of a region lie at multiples of small_step columns.
  CUsb2Sensor3M1(const MemberInfo& info, const CameraOpen& how, const Program& program, int small_step = 6);
  void StopSensor() override;
  void WriteRoi(const RawRect& region) override;

 protected:
  bool InitSensor() override;
  void ReinitMode(bool still) override;
  int ColumnStep() const override { return mode() == 2 ? small_step_ : 2; }

  CUsb2Sensor3M1(const MemberInfo& info, const CameraOpen& how, const Program& program, int small_step,
                 const DirectCmosSensor& sensor)
      : CDirectCmosGroup(info, how, sensor), program_(program), small_step_(small_step) {}
  void ResetSensor(uint32_t pause);
  // Remembers how long the sensor takes for a line, since exposures are set as a number of lines. readout tells whether
  // each pixel (0), each second (1) or each third pixel (2) is read; width counts pixels of that readout.
  void CountLine(int readout, int width, int divider, Blank blank);

 private:
  void WriteWindow(const RawRect& part, int divider, Blank blank);
  const Program& program_;
  const int small_step_;
};

// Cameras that use only the middle 1600 x 1200 pixels of the sensor, which has 2048 x 1536. Their live picture of half
// size shows this whole area at half the resolution or, after put_RoiMode, a part of it at the full resolution.
class CUsb2Sensor1M9 : public CUsb2Sensor3M1 {
 public:
  CUsb2Sensor1M9(const MemberInfo& info, const CameraOpen& how);
  void WriteRoi(const RawRect&) override {}  // the sensor sends whole frames, from which the library cuts regions
  HRESULT put_RoiMode(int on, int x, int y) override;  // takes effect with the next start or change of size
  HRESULT get_RoiMode(int* on, int* x, int* y) override;

 private:
  bool InitSensor() override;
  void ReinitMode(bool still) override;
  void WriteLineTiming(uint16_t level) override;
  struct Crop {
    bool on = false;
    int x = 0, y = 0;
  };
  Crop TakeCrop();  // returns crop_ if it applies to the present mode, or else Crop{}; also sets cropped_
  void WriteMiddle(const Crop& crop);

  platform::Mutex crop_lock_;
  Crop crop_ GUARDED_BY(crop_lock_);  // the part that put_RoiMode has asked for
  std::atomic<bool> cropped_{false};  // whether the sensor is programmed to send only a part
};

// The sensor of 2592 x 1944 pixels.
class CUsb2Sensor5M0 : public CDirectCmosGroup {
 public:
  struct Program {
    struct {
      uint8_t divider, multiplier[3];  // divider of the pixel clock, and its multiplier for each mode
    } level[7];
    struct {
      uint16_t skipping, binning;
    } blank[3];                   // blanking time of a line, for each mode
    uint16_t vertical_blank = 0;  // 0 leaves the sensor's value as it is
  };
  static const Program kSlow;
  CUsb2Sensor5M0(const MemberInfo& info, const CameraOpen& how, const Program& program);
  void StopSensor() override;
  void WriteRoi(const RawRect& region) override;

 private:
  bool InitSensor() override;
  void ReinitMode(bool still) override;
  void RewriteMode() override;
  int ColumnStep() const override { return 2 << mode(); }
  void WriteLineTiming(uint16_t level) override;
  void WriteWindow(const RawRect& region, int full_blank);
  void WriteReduction(int width, int full_blank);
  const Program& program_;
};

// The sensors of 3264 x 2448, 3488 x 2616 and 3584 x 2748 pixels.
class CUsb2Sensor8M0 : public CLargeCmosGroup {
 public:
  struct Clock {  // The settings of the sensor's clock, which the cameras of a family share.
    Pll pll;
    int megahertz;
    uint16_t still_blank[3];  // blanking time of a line in stills, for each mode
    bool resets = true;       // whether the sensor is reset when it starts and stops
  };
  struct Program {
    const Clock& clock;
    std::array<Corner, 3> first;  // place of the picture's first pixel on the sensor, for each mode
    // Blanking time of a line: a row for each mode, with a value for each speed level.
    std::array<std::array<uint16_t, 6>, 3> blank;
  };
  static constexpr std::array<Corner, 3> k8M0{{{232, 158}, {156, 104}, {96, 54}}},
      k9M1{{{120, 74}, {84, 48}, {60, 28}}}, k9M8{{{72, 8}, {80, 16}, {80, 12}}};

  CUsb2Sensor8M0(const MemberInfo& info, const CameraOpen& how, const DirectCmosSensor& sensor, const Program& program);
  void StopSensor() override;
  void WriteRoi(const RawRect& region) override;

 protected:
  bool InitSensor() override;
  void ReinitMode(bool still) override;
  uint32_t ExposedLines(double time) const override;
  static constexpr int kFrame[] = {2891, 1600, 900};  // length of a full picture's frame in lines, for each mode
  // Reads the sensor's identity until it is right, but at most `reads` times. Then sets the clock, even if the identity
  // was never right.
  void WakeUp(int reads);
  void Run();
  // lengths has the writes that set the length of the frame and of a line.
  void WriteWindow(const RawRect& part, std::initializer_list<Reg> lengths);

 private:
  int LineLength(int width, int blank) const;
  const Program& program_;
};

// The sensor of 4096 x 3288 pixels. It has two revisions, and the camera tells which one it has when it is opened.
class CUsb2Sensor13M5 : public CLargeCmosGroup {
 public:
  struct Program {
    Pll pll, second_pll;  // values for the first and for the second revision
    int megahertz;        // clock of the first revision
    // For each speed level, the multiplier of the first revision's clock; 0 leaves the sensor's multiplier unchanged.
    std::array<uint8_t, 6> multiplier;
    // Length of a line in clocks, for the first and for the second revision: a row for each mode, with a value for each
    // speed level.
    std::array<std::array<uint16_t, 6>, 3> line, second_line;
    int pll_pause = 0;  // pause in milliseconds before the clock's new values take effect
    // Pauses in milliseconds, only for the first revision: while the sensor is stopped for a new line length, and after
    // it runs again.
    int stopped_pause, running_pause = 0;
    bool resumes_by_run = false;  // whether the sensor is started by kRun, and not by kStream, after a change of size
  };
  CUsb2Sensor13M5(const MemberInfo& info, const CameraOpen& how, const Program& program);

 private:
  bool AfterOpen() override;
  bool InitSensor() override;
  void ReinitMode(bool still) override;
  void RewriteMode() override;
  void WriteLineTiming(uint16_t level) override;
  uint32_t ExposedLines(double time) const override;
  int GrabFrame(CameraBuffer& slot, uint32_t index, platform::Event* stop, bool still) override;
  void WriteMode();
  int run() const { return IsAltSensor() ? 30 : 0x10DE; }  // writing this value to register kRun starts the sensor
  const Program& program_;
};
