// The received bytes of a TCP connection that have not been handled yet.
#pragma once
#include <array>
#include <cstdint>
#include <cstring>
#include <span>
#include <utility>

namespace quorlan {

// The item at the front of the buffer.
struct StreamItem {
  enum class Kind { Incomplete, Broken, Skipped, Packet, Message } kind = Kind::Incomplete;
  size_t length = 0;                    // length of the whole item
  std::span<const uint8_t> head, body;  // a packet has only a body
};

class StreamBuffer {
 public:
  static constexpr size_t kSize = 16384;  // larger than any item

  std::span<const uint8_t> bytes() const { return {bytes_.data() + begin_, end_ - begin_}; }
  void consume(size_t length) { begin_ += length; }  // the bytes stay valid until room() is called

  // Returns the space for further bytes; add() must then be called with the number of bytes that came.
  std::span<uint8_t> room() {
    memmove(bytes_.data(), bytes_.data() + begin_, end_ - begin_);
    end_ -= std::exchange(begin_, 0);
    return std::span(bytes_).subspan(end_);
  }
  void add(size_t length) { end_ += length; }

 private:
  std::array<uint8_t, kSize> bytes_;
  size_t begin_ = 0, end_ = 0;
};

}  // namespace quorlan
