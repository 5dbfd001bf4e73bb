// Reads the texts of RTSP (RFC 2326): URLs, messages and their lines, and the packets between the messages.
#pragma once
#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "netcam/n2f/stream_buffer.h"

namespace quorlan {

inline std::string_view as_text(std::span<const uint8_t> bytes) {
  return {reinterpret_cast<const char*>(bytes.data()), bytes.size()};
}

// Returns the text up to the first of the characters in `ends`, and removes that text from the front, together with the
// character.
std::string_view take_until(std::string_view& text, std::string_view ends);
// Returns whether the text has neither blanks nor control characters. A request may only contain such texts from a
// server.
bool is_plain_word(std::string_view text);

struct RtspPeer {
  std::string address;  // empty if it is not numeric, since it may then be a part of a login
  uint16_t port = 0;
};
RtspPeer rtsp_peer(std::string_view url);

// Returns a message of at most 4096 bytes with a body of at most 4000, or a video packet. If the result is Broken, the
// log has the reason.
StreamItem next_rtsp_item(std::span<const uint8_t> stream, const RtspPeer& from);

// These functions read a message's head. Names are compared without regard to case.
int rtsp_status(std::string_view head);  // returns 0 if the message is no reply, but a request from the server
std::vector<std::string_view> rtsp_headers(std::string_view head, std::string_view name);
// Returns the first such line, or nothing if there is none.
std::string_view rtsp_header(std::string_view head, std::string_view name);

}  // namespace quorlan
