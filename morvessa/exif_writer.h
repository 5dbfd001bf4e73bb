// Directories of tags, as TIFF, DNG and the EXIF blocks of JPEG and PNG have them. Little-endian.
#pragma once
#include <cstdint>
#include <span>
#include <string_view>
#include <utility>
#include <vector>

#include "morvessa/codecs.h"
#include "platform/bytes.h"

namespace morvessa {

class TagDirectory {
 public:
  using Ratio = std::pair<uint32_t, uint32_t>;
  using SignedRatio = std::pair<int32_t, int32_t>;
  void bytes(uint16_t tag, std::span<const uint8_t> values) { add(tag, 1, values.size(), values); }
  void undefined(uint16_t tag, std::span<const uint8_t> values) { add(tag, 7, values.size(), values); }
  void text(uint16_t tag, std::string_view value);  // nothing when it is empty
  void shorts(uint16_t tag, std::initializer_list<uint16_t> values);
  void longs(uint16_t tag, std::initializer_list<uint32_t> values);
  void ratios(uint16_t tag, std::initializer_list<Ratio> values);
  void signed_ratios(uint16_t tag, std::initializer_list<SignedRatio> values);

  bool empty() const { return entries_.empty(); }
  uint32_t size() const;  // table and values, even
  // `at`: where in the file the directory begins; even.
  void write(platform::ByteWriter& out, uint32_t at) const;

 private:
  struct Entry {
    uint16_t tag, type;
    uint32_t count;
    Bytes data;
  };
  void add(uint16_t tag, uint16_t type, size_t count, std::span<const uint8_t> data);
  std::vector<Entry> entries_;  // by tag
};

void describe(TagDirectory& main, const CaptureInfo& info);  // the main directory's own share
// The directories for exposure and position, to stand at `at`; offsets 0 for one that has nothing to say.
struct ExifParts {
  Bytes bytes;
  uint32_t exif = 0, gps = 0;
};
ExifParts exif_parts(const CaptureInfo& info, uint32_t at);
// All of it with a header of its own, as JPEG and PNG carry it; empty when nothing is known.
Bytes exif_block(const CaptureInfo& info);

}  // namespace morvessa
