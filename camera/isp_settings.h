// The picture settings of a camera, which stay the same when the camera's resolution changes. A PgtRecord holds an
// IspSettings in its bytes 256 to 391. The struct is stored byte for byte, with little-endian values.
#pragma once
#include <array>
#include <cstddef>
#include <cstdint>

// A rectangle in units of 1/10000000 of the raw frame's width or height.
struct UnitRect {
  int32_t left = 4000000, top = 4000000, right = 6000000, bottom = 6000000;
  bool operator==(const UnitRect&) const = default;
};

enum IspProcessFlag : uint8_t {  // The stages of the pipeline that may run.
  kIspWhiteBalance = 0x01,       // white balance, and its one-push measurement
  kIspCurve = 0x02,
  kIspLinear = 0x04,
  kIspColor = 0x08,  // the colour matrix, hue, saturation and tone
  kIspBlackBalance = 0x20,
  kIspWorkers = 0xC0,  // not a stage, but set while the pipeline has worker threads
};

enum IspOption : uint32_t {
  kIspNegative = 0x01,
  kIspHighDepth = 0x02,
  kIspGainLocked = 0x04,  // automatic exposure leaves the gain alone
  kIspRotate90 = 0x08,
  kIspRotate180 = 0x10,
  kIspRotate270 = 0x20,
  kIspConversionGain = 0x40,
};

struct IspSettings {
  uint8_t process_flags = 0x3F;  // bits of IspProcessFlag
  uint8_t ae_target = 120;       // from 16 to 220
  uint16_t gain = 100;           // in percent
  uint32_t ae_enabled = 0;
  uint32_t exposure_time = 10000;  // in microseconds
  int32_t hue = 0;                 // from -180 to 180
  int32_t saturation = 128;        // from 0 to 255
  int32_t brightness = 0;          // from -64 to 64
  int32_t contrast = 0;            // from -100 to 100
  int32_t gamma = 100;             // from 20 to 180; higher values darken
  int32_t monochrome = 0;          // 1 for grey output, and always 1 for a monochrome camera
  uint32_t mirror = 0;             // bit 0 mirrors horizontally, bit 1 vertically
  int32_t temperature = 6503;      // 2000 to 15000 kelvin. In RGB-gain mode it holds red gain | green gain << 16.
  int32_t tint = 1000;             // 200 to 2500. In RGB-gain mode it holds the blue gain.
  // Levels of blue, green, red and grey that become black; level_high has those that become white.
  std::array<uint8_t, 4> level_low{};
  std::array<uint8_t, 4> level_high{255, 255, 255, 255};
  UnitRect ae_rect, awb_rect;
  int32_t vignetting = 0;
  uint32_t unused = 0;
  double vignetting_amount = 0;         // from -100 to 100
  double vignetting_mid_point = 0.125;  // from 0 to 0.25
  uint32_t mains = 2;                   // 0 for 60 Hz, 1 for 50 Hz, 2 for direct current
  uint32_t options = 0;                 // bits of IspOption
  UnitRect abb_rect;
  bool operator==(const IspSettings&) const = default;
};
static_assert(sizeof(IspSettings) == 136 && offsetof(IspSettings, level_low) == 48 &&
              offsetof(IspSettings, ae_rect) == 56 && offsetof(IspSettings, vignetting) == 88 &&
              offsetof(IspSettings, vignetting_amount) == 96 && offsetof(IspSettings, vignetting_mid_point) == 104 &&
              offsetof(IspSettings, mains) == 112 && offsetof(IspSettings, abb_rect) == 120);
