// Lists of register writes, as sensors want them.
#pragma once

struct Reg {
  int number, value;
};
constexpr int kPause = 0xFFFF;  // in the place of a register: a pause of so many milliseconds
