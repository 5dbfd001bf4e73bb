// Each file boards_NAME.cpp defines a function NAME_boards(), which returns a list of camera models with their
// simulated boards. The build finds these files by their names, and sim_backend.cpp calls all these functions.
#pragma once
#include <memory>
#include <string_view>

#include "camlib/sim/sim_camera.h"

struct SimModel {
  // The model's name, as in MemberInfo. A USB3 camera has the same simulated board at a USB2 port.
  std::u16string_view name;
  std::unique_ptr<SimBoard> (*make)();
};
template <class Board, auto... arguments>
std::unique_ptr<SimBoard> make_board() {
  return std::make_unique<Board>(arguments...);
}
