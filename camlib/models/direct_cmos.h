// Cameras without an FPGA: the controller writes the sensor's registers and passes its pixels on as they are. One
// register of 16 bits holds the exposure as a number of lines. This register is written anew whenever the lines get
// another length.
#pragma once
#include <array>
#include <initializer_list>

#include "camlib/models/registers.h"
#include "camlib/models/sensor.h"

// A sensor's registers for exposure and gain, and how gains are written.
struct DirectCmosSensor {
  uint16_t exposure;  // the register that holds the number of exposed lines
  // Exposures of more than 65535 lines need a second register: either exposure_high takes the upper bits of the number
  // of lines, or `line` makes the lines longer. A sensor has one of the two registers, or neither.
  uint16_t exposure_high = 0, line = 0;
  // `gain` is the register of the first colour's gain. The registers of the other three colours follow in steps of
  // next_gain. Both are 0 if the sensor has one gain for all colours; then the sensor's class writes the gain.
  uint16_t gain = 0, next_gain = 0;
  uint16_t (*gain_code)(uint32_t percent) = nullptr;
  double second = 1, third = 1;  // factors by which the gain of the second and of the third colour is multiplied
  uint16_t gain_base = 0;        // is added to each value that gain_code returns
  // Whether the line timing is written together with the sensor's readout window. If so, a change of speed writes both
  // before the next frame.
  bool timing_with_window = false;
};

class CDirectCmosGroup : public PLHlper<CEzusbCmos> {
 public:
  CDirectCmosGroup(const MemberInfo& info, const CameraOpen& how, const DirectCmosSensor& sensor)
      : PLHlper(info, how), sensor_(sensor), mode_(info.first_index) {}
  bool StartSensor(uint32_t index) override;
  void SwitchResolution(uint32_t index, bool entering_still) override;
  void SetSpeed(uint16_t level, bool force) override;
  RawRect NormalizeRoi(const RawRect& wanted) const override;

 protected:
  // ---- Functions that the sensor classes override
  virtual bool InitSensor() = 0;  // Runs the whole start sequence. Returns false if the sensor doesn't answer.
  // Is called after mode() has changed, either for a still or for the return to the live picture.
  virtual void ReinitMode(bool still) { (void)still; }
  // Returns the step for the columns of a region: its left and right edges lie at multiples of this number. The top and
  // bottom edges lie at multiples of 2.
  virtual int ColumnStep() const { return 2; }

  // ---- Functions that sensor classes call in their versions of the functions above
  int mode() const { return mode_; }  // returns the index of the size for which the sensor is programmed
  const ResolutionEntry& size() const { return info().size[static_cast<size_t>(mode())]; }
  RawRect window(const RawRect& region) const;  // returns region, or the full picture if region is all zeros
  bool binning() const { return mode() != 0 && has(ZENTRIX_FLAG_BINSKIP) && !skip(); }
  void Write(int reg, int value) { bFX2WriteSensor(static_cast<uint16_t>(reg), static_cast<uint16_t>(value)); }
  // Writes the registers in this order, and pauses where the table says so.
  void LoadRegisterTable(std::initializer_list<Reg> table);
  bool WaitForSensor(uint16_t reg, uint16_t identity, uint16_t mask, int reads, uint32_t pause);
  void RewriteTiming() { SetSpeed(speed(), true); }
  // Writes line timing and exposure after a change of the mode. Stills are read at the slowest speed; for them, pause
  // is the number of milliseconds between the two writes.
  void SwitchTiming(bool still, uint32_t pause = 0);
  // Remembers the length of the sensor's lines, in clocks, after a new length was written to the sensor. The register
  // sensor_.line holds clocks / step + offset.
  void KeepLine(int clocks, int step = 1, int offset = 0);
  int line() const { return line_; }
  // Returns the present length of a line, which a long exposure may have made longer than line().
  int present_line() const { return line_ * line_times_; }
  // Returns how many lines an exposure of this time takes, if each is as long as line().
  virtual uint32_t ExposedLines(double time) const;

  void SetExposureTime(uint32_t time) override;
  void SetGain(uint16_t percent) override;
  // Returns the code for the first colour's gain. SetGain multiplies the gains of the other colours by factors of their
  // own.
  uint16_t GainCode(uint16_t percent) const override { return sensor_.gain_code(percent); }
  void RewriteMode() override { mark_roi_pending(); }

  std::atomic<double> megahertz_{1};  // frequency of the clock that counts a line's length

 private:
  const DirectCmosSensor& sensor_;
  std::atomic<int> line_{1}, line_step_{1}, line_offset_{0}, line_times_{1};
  std::atomic<int> mode_;
};

constexpr DirectCmosSensor large_sensor(uint16_t (*gain_code)(uint32_t), double second, double third,
                                        bool timing_with_window = true) {
  return {
      .exposure = 0x3012,
      .line = 0x300C,
      .gain = 0x3056,
      .next_gain = 2,
      .gain_code = gain_code,
      .second = second,
      .third = third,
      .timing_with_window = timing_with_window,
  };
}

// Cameras with a sensor of 8 megapixels or more. Their registers hold 16-bit numbers, and some writes can be held back
// to take effect together.
class CLargeCmosGroup : public CDirectCmosGroup {
 public:
  using CDirectCmosGroup::CDirectCmosGroup;
  using Pll = std::array<uint16_t, 6>;  // values of the registers 0x0300, 0x0302, 0x0308, 0x030A, 0x0304 and 0x0306
  void StopSensor() override;

 protected:
  enum Register : uint16_t {
    kStream = 0x0100,
    kReset = 0x0103,
    kHold = 0x0104,
    kMultiplier = 0x0306,
    kFrameLength = 0x300A,  // length of a frame in lines
    kLine = 0x300C,         // length of a line in clocks
    kExposure = 0x3012,
    kRowTiming = 0x3016,
    kRun = 0x301A,
    kReadMode = 0x3040,
  };
  struct Corner {
    int column, row;
  };
  // While a Hold exists, the sensor holds writes back; they take effect together at its end. No other thread can write
  // meanwhile.
  class Hold {
   public:
    explicit Hold(CLargeCmosGroup& sensor) : sensor_(sensor), guard_(sensor.lock()) { sensor_.Write(kHold, 0x100); }
    ~Hold() { sensor_.Write(kHold, 0); }

   private:
    CLargeCmosGroup& sensor_;
    platform::Lock<std::recursive_mutex> guard_;
  };
  // Stops the stream, and writes the registers in `table` so that they take effect together. Then pauses for `pause`
  // milliseconds.
  void WriteClocks(std::initializer_list<Reg> table, uint32_t pause);
  // Stops the stream, and writes the registers of the clock. There is a pause of `before` milliseconds before these
  // writes, and one of `after` milliseconds behind them.
  void WritePll(const Pll& pll, int before = 0, int after = 0);
  // Call WriteArea and WriteOutputSize within a Hold. first is the place on the sensor where the full picture begins.
  // more is the number of additional columns and rows that the sensor sends, and that the controller cuts off again.
  void WriteArea(const RawRect& part, Corner first, Corner more = {});
  void WriteOutputSize(int width, int height);
  // The sensor reads pixels in pairs. Returns the distance from the last pixel of a pair to the first pixel of the next
  // one.
  int increment() const { return (2 << mode()) - 1; }
  void SetGain(uint16_t percent) override;
};
