// The records of a camera: its answer to a find request, and the records that are made from that answer.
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

// A find response as it was received. It never changes once it is shared.
struct DiscCmdFndRes : usys_smartptr_mtbase {
  DiscCmdFndRes() { range.fill({1, 0, 0, 0}); }
  std::string text1, text2, text3;
  std::string serial;  // the camera's key in the device table
  bool dhcp = false;
  std::string address, mask, gateway;
  std::string stream;  // URL of the video; it comes from the camera, so check it before opening it
  int8_t version = 0;
  uint32_t flags = 0;
  // Width and height in pairs, up to 255 pairs for each list.
  std::vector<uint16_t> video_width, video_height, still_width, still_height;
  std::array<QuorlanParaRange, QUORLAN_PARA_LAST + 1> range;  // the index is the parameter's id; 0 is not used
};

// The data of a listed camera that a stream object needs.
struct Device {
  QuorlanInst inst;
  QuorlanResolutionList video, still;
  QuorlanNetwork network;
  std::string stream;
};

// Makes a camera's record from the camera's answer. Cuts texts to 63 characters and lists to 32 entries. The state
// stays 0: the table of cameras sets it.
Device make_inst(const DiscCmdFndRes& response);

}  // namespace quorlan
