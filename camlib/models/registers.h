// Lists of register writes, as sensors want them.
#pragma once

struct Reg {
  int number, value;
};
constexpr int kPause = 0xFFFF;  // This value in the place of a register stands for a pause, in milliseconds.
