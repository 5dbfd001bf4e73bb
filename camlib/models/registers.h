// A register write. Sensor classes program their sensors by lists of these writes.
#pragma once

struct Reg {
  int number, value;
};
// As the number of a Reg, kPause means a pause instead of a register write. The value is then the pause's length in
// milliseconds.
constexpr int kPause = 0xFFFF;
