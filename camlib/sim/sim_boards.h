// The lists of models with their simulated boards. The back end finds them by their files: boards_usb2ccd.cpp has the
// function usb2ccd_boards().
#pragma once
#include <memory>
#include <string_view>

#include "camlib/sim/sim_camera.h"

struct SimModel {
  std::u16string_view name;  // name of the camera model; its row for USB2 ports has the same board
  std::unique_ptr<SimBoard> (*make)();
};
template <class Board, auto... arguments>
std::unique_ptr<SimBoard> make_board() {
  return std::make_unique<Board>(arguments...);
}
