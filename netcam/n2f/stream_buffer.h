// The bytes that have come through a TCP connection and haven't been handled yet.
#pragma once
#include <array>
#include <cstdint>
#include <cstring>
#include <span>
#include <utility>

namespace quorlan {

// What stands at the front of the buffer: a message, a packet, or bytes to skip.
struct StreamItem {
  enum class Kind { Incomplete, Broken, Skipped, Packet, Message } kind = Kind::Incomplete;
  size_t length = 0;                    // length of the whole item
  std::span<const uint8_t> head, body;  // a packet has only a body, and no head
};

class StreamBuffer {
 public:
  static constexpr size_t kSize = 16384;  // size of the buffer, which is larger than any item

  std::span<const uint8_t> bytes() const { return {bytes_.data() + begin_, end_ - begin_}; }
  // Removes bytes from the front; they stay valid until room() is called.
  void consume(size_t length) { begin_ += length; }

  // Returns the space for further bytes. Call add() afterwards with the number of bytes that came.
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
