// What the library knows about a network camera: the camera's answer to a find request (DiscCmdFndRes), and the data
// that a stream needs (Device).
#pragma once
#include <array>
#include <cstdint>
#include <string>
#include <vector>

#include "netcam/include/iquorlan.h"
#include "netcam/usys/usys_smartptr.h"

namespace quorlan {

struct QuorlanResolutionList {
  uint32_t count;
  uint32_t width[32], height[32];
};
static_assert(sizeof(QuorlanResolutionList) == 260);

// A camera's answer to a find request, as it was received. The answer never changes once it is shared.
struct DiscCmdFndRes : usys_smartptr_mtbase {
  DiscCmdFndRes() { range.fill({1, 0, 0, 0}); }
  std::string text1, text2, text3;
  std::string serial;  // serial number, which is the camera's key in the table of cameras
  bool dhcp = false;
  std::string address, mask, gateway;
  std::string stream;  // URL of the video, as the camera announces it: check it with is_camera_url() before opening it
  int8_t version = 0;
  uint32_t flags = 0;
  // The sizes of video and of still images, up to 255 of each.
  std::vector<uint16_t> video_width, video_height, still_width, still_height;
  // Ranges of the parameters; the index is the parameter's id, and 0 is not used.
  std::array<QuorlanParaRange, QUORLAN_PARA_LAST + 1> range;
};

// What a stream needs to know about a listed camera.
struct Device {
  QuorlanInst inst;
  QuorlanResolutionList video, still;
  QuorlanNetwork network;
  std::string stream;
};

// Makes a camera's record from the camera's answer. Texts are cut to 63 characters, and lists to 32 entries. The state
// stays 0 until the table of cameras sets it.
Device make_inst(const DiscCmdFndRes& response);

}  // namespace quorlan
