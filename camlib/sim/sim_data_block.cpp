// Makes the data block of a simulated camera: its serial number and its defective pixels. camlib/helper/data_block.cpp
// reads this block.
#include "camlib/sim/sim_camera.h"
#include "platform/bytes.h"
#include "platform/bzip2.h"

std::vector<uint8_t> make_data_block(std::string_view serial, std::span<const std::vector<std::array<int, 2>>> rows) {
  constexpr size_t kGroup = 255;
  platform::ByteWriter table;
  table.u8('2');
  table.u16(static_cast<uint16_t>(rows.size()));
  for (const auto& pixels : rows) {
    std::map<std::pair<int, int>, std::vector<std::array<int, 2>>> groups;
    for (const auto& p : pixels) groups[{p[0] / 255, p[1] / 255}].push_back(p);
    table.u32(static_cast<uint32_t>(pixels.size()));
    for (const auto& [high, group] : groups) {
      table.u8(static_cast<uint8_t>(high.first));
      table.u8(static_cast<uint8_t>(high.second));
      table.u16(static_cast<uint16_t>(group.size()));
      for (const auto& p : group) table.u8(static_cast<uint8_t>(p[1] % kGroup));
      for (const auto& p : group) table.u8(static_cast<uint8_t>(p[0] % kGroup));
    }
  }
  const std::vector<uint8_t> packed = platform::pack_bzip2(table.data());
  platform::ByteWriter block;
  block.u32(static_cast<uint32_t>(packed.size() + 9));
  block.u8('2');
  block.u32(static_cast<uint32_t>(table.size()));
  block.bytes(packed);
  std::string record(serial);
  record.resize(32);
  block.text8(record);
  return block.take();
}
