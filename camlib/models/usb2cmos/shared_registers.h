// The registers that the sensors of 2048 x 1536 and 2592 x 1944 pixels have in the same places.
#pragma once
#include <cstdint>

enum SharedRegister : uint16_t {
  kFirstRow = 1,
  kFirstColumn = 2,
  kRows = 3,  // holds the number of rows less one
  kColumns = 4,
  kHorizontalBlank = 5,
  kVerticalBlank = 6,
  kExposure = 9,
  kRestart = 11,
  kReset = 13,
  kRowReduction = 34,
  kColumnReduction = 35,
  kGain = 43,
};
