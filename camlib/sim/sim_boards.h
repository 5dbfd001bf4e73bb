// The lists of models with their simulated boards. The back end finds the lists by the names of their files:
// boards_usb2ccd.cpp has the function usb2ccd_boards().
#pragma once
#include <memory>
#include <string_view>

#include "camlib/sim/sim_camera.h"

struct SimModel {
  // Name of the camera model; its second row in the model table, for USB2 ports, uses the same simulated board.
  std::u16string_view name;
  std::unique_ptr<SimBoard> (*make)();
};
template <class Board, auto... arguments>
std::unique_ptr<SimBoard> make_board() {
  return std::make_unique<Board>(arguments...);
}
