// The received bytes of a TCP connection that are not yet taken apart.
#pragma once
#include <array>
#include <cstdint>
#include <cstring>
#include <span>
#include <utility>

namespace quorlan {

// The item at their front.
struct StreamItem {
  enum class Kind { Incomplete, Broken, Skipped, Packet, Message } kind = Kind::Incomplete;
  size_t length = 0;                    // of all of it
  std::span<const uint8_t> head, body;  // a packet is a body alone
};

class StreamBuffer {
 public:
  static constexpr size_t kSize = 16384;  // more than any item

  std::span<const uint8_t> bytes() const { return {bytes_.data() + begin_, end_ - begin_}; }
  void consume(size_t length) { begin_ += length; }  // the bytes stay valid until room is made

  // The space to receive more into; add() then tells how much has come.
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
