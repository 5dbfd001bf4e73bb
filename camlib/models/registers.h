// A register write. Sensor classes program their sensors by lists of these writes.
#pragma once

struct Reg {
  int number, value;
};
// Stands in the place of a register's number for a pause, whose length in milliseconds is the value.
constexpr int kPause = 0xFFFF;
