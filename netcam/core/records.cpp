#include "netcam/core/records.h"

#include <algorithm>

#include "platform/text.h"

namespace quorlan {
namespace {

void put_text(char16_t (&field)[64], const std::string& text) {
  std::u16string wide = platform::to_utf16(text);
  wide.resize(std::min<size_t>(wide.size(), 63));
  std::copy(wide.begin(), wide.end(), field);
  field[wide.size()] = 0;
}

void put_list(QuorlanResolutionList& list, const std::vector<uint16_t>& width, const std::vector<uint16_t>& height) {
  list.count = static_cast<uint32_t>(std::min<size_t>({width.size(), height.size(), std::size(list.width)}));
  std::copy_n(width.begin(), list.count, list.width);
  std::copy_n(height.begin(), list.count, list.height);
}

}  // namespace

Device make_inst(const DiscCmdFndRes& response) {
  Device device{};
  QuorlanInst& inst = device.inst;
  put_text(inst.serial, response.serial);
  put_text(inst.text1, response.text1);
  put_text(inst.text2, response.text2);
  put_text(inst.text3, response.text3);
  inst.flags = response.flags;
  for (QuorlanParaRange& range : inst.para) range.absent = 1;
  for (int id = 1; id <= QUORLAN_PARA_LAST; ++id) {
    const bool gain = id >= QUORLAN_PARA_WBGAIN_R && id <= QUORLAN_PARA_WBGAIN_B;
    if (!gain || inst.flags & QUORLAN_FLAG_WBGAIN) inst.para[id] = response.range[id];
  }
  put_list(device.video, response.video_width, response.video_height);
  put_list(device.still, response.still_width, response.still_height);
  device.network.dhcp = response.dhcp;
  put_text(device.network.address, response.address);
  put_text(device.network.mask, response.mask);
  put_text(device.network.gateway, response.gateway);
  device.stream = response.stream;
  return device;
}

}  // namespace quorlan
