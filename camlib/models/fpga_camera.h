// Cameras with an FPGA behind the sensor. The FPGA cuts out the window, can stop the flow of pixels, and usually sets
// the length of lines and frames. The sensor's own registers have 8 bits; a longer value takes several registers, with
// the low byte first.
#pragma once
#include <span>

#include "camlib/helper/pl_helper.h"
#include "camlib/models/exposure.h"
#include "camlib/models/registers.h"

// A sensor's registers. A number of 0 stands for a register that the sensor doesn't have.
struct FpgaSensor {
  // After 1 was written to this register, other writes are held back, and they take effect together when 0 is written.
  uint16_t hold = 0;
  uint16_t shutter;
  uint8_t shutter_bytes = 3;
  uint16_t gain;
  uint8_t gain_bytes = 2;
  uint16_t (*gain_code)(uint32_t percent);
  // Registers for the length of lines and of frames; 0 if this length is set in the FPGA's registers.
  uint16_t line = 0, frame = 0;
  enum Order : uint8_t { BeforeShutter, BehindShutter, BehindHold };
  Order frame_order = BehindShutter;  // when the frame's length is written during a change of the exposure
};

// The regions of interest that a camera can send. least_width and least_height apply only at the camera's full
// resolution.
struct FpgaRegion {
  // Edges of a region lie at multiples of these steps. With 0 the camera always sends the whole picture.
  int step_x = 0, step_y = 0;
  int least_width = 0, least_height = 0;
  bool from_below = false;  // whether the sensor counts rows from the bottom when it runs at full resolution
};

// Widens one side of a region if it is shorter than `least`. The side grows towards the end that has more room.
void widen(int& from, int& to, int least, int full);

class FpgaCamera : public PLHlperBase {
 public:
  // `window` is the first of the four FPGA registers for the window's width, height, x and y.
  FpgaCamera(CEzusb& usb, const MemberInfo& info, const CameraOpen& how, const FpgaSensor& sensor,
             const FpgaRegion& region, uint16_t window);
  bool StartSensor(uint32_t index) override;

 protected:
  // ---- Functions that each group of cameras defines
  virtual void WriteFpga(uint16_t reg, uint16_t value) = 0;
  virtual void WriteSensor(uint16_t reg, uint8_t value) = 0;

  // ---- Functions that each sensor defines
  virtual bool InitSensor() = 0;  // Runs the whole start sequence. Returns false if the sensor doesn't answer.
  // Returns how many clocks the sensor needs for a line, at this speed level in the present mode.
  virtual int LineLength(uint16_t level) const = 0;
  // Returns the timing of an exposure of `time` microseconds, with lines of the length line().
  virtual FrameTiming Expose(uint32_t time) const = 0;
  // Writes the window to the sensor and to the FPGA. Calls RewriteTiming if the timing depends on the window.
  virtual void WriteWindow(const RawRect& window) { (void)window; }

  // ---- Steps from which the subclasses build the functions above
  int mode() const { return mode_; }  // returns the index of the size for which the sensor is programmed
  bool switch_mode(uint32_t index) { return mode_.exchange(static_cast<int>(index)) != static_cast<int>(index); }
  int line() const { return line_; }
  void LoadRegisterTable(std::span<const Reg> table);  // writes registers of the sensor
  template <size_t n>
  void LoadRegisterTable(const Reg (&table)[n]) {
    LoadRegisterTable(std::span<const Reg>(table));
  }
  void WriteSensorBytes(uint16_t first, uint32_t value, int bytes);
  void Hold(bool on);
  void WriteLine(int length);
  virtual void WriteFrameLength(uint32_t lines);
  void WriteFpgaWindow(int width, int height, int x, int y);
  // Writes line length and exposure again, after a change of the mode, the window or the bit depth.
  void RewriteTiming() { SetSpeed(speed(), true); }
  // Writes line length and exposure after a change of the mode. A still is read at the speed `level`. live_light and
  // still_light tell how much brighter binning makes the live picture and the still. The still's exposure is the live
  // one times live_light / still_light, so that both pictures are equally bright.
  void SwitchTiming(bool still, uint16_t level, int live_light = 1, int still_light = 1);
  // CloseGate keeps pixels from leaving the FPGA, and OpenGate lets them out again. Both write the gate register twice,
  // `pause` milliseconds apart.
  void CloseGate(uint32_t pause = 0);
  void OpenGate(uint32_t pause = 0);

  // The functions NormalizeRoi and WriteRoi of the subclasses call these two functions.
  RawRect FitRegion(const RawRect& wanted) const;
  // Writes a region to the sensor and to the FPGA. A region of zeros stands for the full window.
  void WriteRegion(const RawRect& region);

  void SetExposureTime(uint32_t time) override;
  void SetGain(uint16_t percent) override;
  uint16_t GainCode(uint16_t percent) const override { return sensor_.gain_code(percent); }
  void SetSensorBitDepth(bool high) override;
  void WriteLineTiming(uint16_t level) override { WriteLine(usual_line_ = LineLength(level)); }
  // Returns how many lines the frame has for an exposure of `time`, and at which line the exposure begins. `time` is
  // first limited to the model's range. If the longest frame is too short for the exposure, the lines become longer.
  FrameTiming MakeFrame(uint32_t time);

 private:
  const FpgaSensor& sensor_;
  const FpgaRegion region_;
  const uint16_t window_;
  std::atomic<int> mode_, line_{1000}, usual_line_{1000};
};
