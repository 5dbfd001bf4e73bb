// The numbers of the settings that dovrin_get_fbs and dovrin_get_nxp take, for two families of video devices.
#pragma once

namespace fbs {
enum Item {
  kColourMode = 1,  // 0 for colour, 1 for grey, 2 for negative
  kFlipH = 3,
  kFlipV = 4,
  kMains = 6,
  kAutoExposure = 7,
  kBalance = 8,
  kTime = 12,  // exposure time in ms
  kGain = 14,
  kSharpness = 65,
  kSaturation = 66,
  kContrast = 67,
  kTarget = 68,
  kRed = 69,
  kBlue = 71,
  kGamma = 72,
  kDenoise = 73,
  kLeft = 113,  // left edge of the rectangle in which white is measured; the next three are its other edges
  kRight = 114,
  kTop = 115,
  kBottom = 116,
};
}  // namespace fbs

namespace nxp {
enum Item {
  kFlipH = 2,
  kFlipV = 3,
  kTarget = 4,
  kDenoise = 5,
  kLeft = 6,  // left edge of the rectangle in which white is measured
  kWidth = 7,
  kTop = 8,
  kHeight = 10,
  kGains = 14,  // gains for white balance: blue << 8 | red
  kBalance = 16,
  kTime = 17,  // exposure time in ms
};
}  // namespace nxp
