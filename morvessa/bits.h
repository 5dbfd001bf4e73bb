#pragma once
#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

namespace morvessa {

// Reads bits, beginning with the highest bit of each byte. After the end of the data it reads zeros.
class BitReader {
 public:
  explicit BitReader(std::span<const uint8_t> bytes) : bytes_(bytes) {}
  uint32_t take(int count) {  // count is at most 32
    while (have_ < count) more();
    have_ -= count;
    return static_cast<uint32_t>(bits_ >> have_ & ((uint64_t{1} << count) - 1));
  }
  uint32_t zeros() {  // counts the zeros before the next 1, and skips that 1, too
    uint32_t count = 0;
    while (ok_ && take(1) == 0) ++count;
    return count;
  }
  void next_byte() { have_ -= have_ % 8; }  // skips the rest of a byte that is partly read
  bool ok() const { return ok_; }           // returns false after the first read beyond the end

 private:
  void more() {
    ok_ = ok_ && at_ < bytes_.size();
    bits_ = bits_ << 8 | (ok_ ? bytes_[at_++] : 0);
    have_ += 8;
  }
  std::span<const uint8_t> bytes_;
  size_t at_ = 0;
  uint64_t bits_ = 0;
  int have_ = 0;
  bool ok_ = true;
};

class BitWriter {
 public:
  void put(uint32_t value, int count) {  // count is at most 32
    bits_ = bits_ << count | value;
    for (have_ += count; have_ >= 8; have_ -= 8) bytes_.push_back(static_cast<uint8_t>(bits_ >> (have_ - 8)));
  }
  std::vector<uint8_t> take() {  // returns all bytes; the unused bits of the last one are 0
    if (have_) put(0, 8 - have_);
    return std::move(bytes_);
  }

 private:
  std::vector<uint8_t> bytes_;
  uint64_t bits_ = 0;
  int have_ = 0;
};

}  // namespace morvessa
