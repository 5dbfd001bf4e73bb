// A register write. Sensor classes program their sensors by lists of these writes.
#pragma once

struct Reg {
  int number, value;
};
constexpr int kPause = 0xFFFF;  // This value in the place of a register stands for a pause, in milliseconds.
