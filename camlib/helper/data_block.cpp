// The camera's data block: its serial number and its defective pixels. A readout row is one of the ways to read the
// sensor (see MemberInfo::rows); each has its own list of defective pixels. Numbers in brackets are sizes in bytes.
//
// Block: offset of the serial number (4) | '2' | size of the unpacked table (4) | table, packed by bzip2 | serial
//        number (31 characters and a 0)
// Table: '2' | number of readout rows (2) | for each readout row: number of its pixels (4), and groups that hold them
// Group: column / 255 (1) | row / 255 (1) | number of pixels k (2) | k row remainders | k column remainders
#include <algorithm>
#include <cstdio>
#include <ctime>
#include <random>

#include "camlib/helper/pl_helper.h"
#include "platform/bytes.h"
#include "platform/bzip2.h"

namespace {

constexpr size_t kHeader = 9, kSerialRecord = 32, kSerial = 31, kLargestTable = 131072;
constexpr uint32_t kMostPixels = 2047;

// Whether s has two letters, yymmddHHMMSS and 17 hexadecimal digits, all in capitals.
bool is_serial(std::span<const uint8_t> s) {
  const auto in = [&](size_t from, size_t to, auto fits) { return std::all_of(&s[from], &s[to], fits); };
  const auto digit = [](uint8_t c) { return c >= '0' && c <= '9'; };
  if (s.size() != kSerialRecord || s[kSerial] != 0 || !in(0, 2, [](uint8_t c) { return c >= 'A' && c <= 'Z'; }) ||
      !in(2, 14, digit) || !in(14, kSerial, [&](uint8_t c) { return digit(c) || (c >= 'A' && c <= 'F'); }))
    return false;
  constexpr int kRange[6][2] = {{11, 38}, {1, 12}, {1, 31}, {0, 23}, {0, 59}, {0, 59}};
  for (size_t i = 0; i < 6; i++) {
    const int n = (s[2 + 2 * i] - '0') * 10 + s[3 + 2 * i] - '0';
    if (n < kRange[i][0] || n > kRange[i][1]) return false;
  }
  return true;
}

std::string make_up_serial() {
  char text[kSerialRecord];
  const time_t now = time(nullptr);
  tm local{};
  localtime_r(&now, &local);
  const size_t n = strftime(text, sizeof text, "VQ%y%m%d%H%M%S", &local);
  std::random_device random;
  snprintf(text + n, sizeof text - n, "%08X%08X%1X", random(), random(), random() & 0xF);
  return text;
}

}  // namespace

void PLHlperBase::ReadDataBlockOnce() {
  if (block_read_) return;
  block_read_ = true;
  ParseSerialBlock(usb_.ReadDataBlock());
}

void PLHlperBase::ParseSerialBlock(std::span<const uint8_t> block) {
  platform::ByteReader in(block);
  const size_t length = in.u32();
  if (in.u8() != '2' || length <= 8 || length > block.size()) return;
  if (block.size() - length >= kSerialRecord) {
    const auto record = block.subspan(length, kSerialRecord);
    serial_ = is_serial(record) ? std::string(record.begin(), record.begin() + kSerial) : make_up_serial();
  }
  const size_t size = in.u32();
  if (length < kHeader || size > kLargestTable || !UnpackPixelLists(block.subspan(kHeader, length - kHeader), size))
    pixel_lists_.clear();
}

bool PLHlperBase::UnpackPixelLists(std::span<const uint8_t> packed, size_t size) {
  std::vector<uint8_t> table(size);
  if (!platform::unpack_bzip2_into(packed, table)) return false;
  platform::ByteReader in(table);
  if (in.u8() != '2' || in.u16() != info_.rows) return false;
  pixel_lists_.resize(info_.rows);
  for (std::vector<IspDefect>& list : pixel_lists_) {
    const uint32_t count = in.u32();
    if (count > kMostPixels) return false;
    list.reserve(count);
    while (in.ok() && list.size() < count) {
      const int32_t x = in.u8() * 255, y = in.u8() * 255;  // the cameras count by 255, not by 256
      const size_t k = in.u16();
      if (k > count - list.size()) return false;
      const auto rows = in.bytes(k), columns = in.bytes(k);
      if (!in.ok()) return false;
      for (size_t i = 0; i < k; i++) list.push_back({x + columns[i], y + rows[i], 1});
    }
    std::ranges::sort(list, {}, [](const IspDefect& d) { return std::pair(d.y, d.x); });
  }
  return in.ok();
}

std::span<const IspDefect> PLHlperBase::pixel_list(uint32_t row) const {
  if (row >= pixel_lists_.size()) return {};
  return pixel_lists_[row];
}

// Returns the index of the readout mode (called "readout row" at MemberInfo::rows) for the size `index`. A size that
// can be read both by binning and by skipping has a readout mode for each.
uint32_t PLHlperBase::GetResolutionRow(uint32_t index) const {
  return index == 0 || !has(ZENTRIX_FLAG_BINSKIP) ? index : 2 * index - (skip_ ? 0 : 1);
}

void PLHlperBase::SelectPixelList() {
  active_row_ = GetResolutionRow(index_);
}
