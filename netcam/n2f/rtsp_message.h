// Reads RTSP (RFC 2326): URLs, messages and their lines, and the packets between the messages.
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

// Returns the beginning of the text, up to the first of the characters in `ends`. Removes this beginning from the text,
// together with that character.
std::string_view take_until(std::string_view& text, std::string_view ends);
// Returns whether the text contains neither blanks nor control characters. Only such texts from a server are put into a
// request.
bool is_plain_word(std::string_view text);

struct RtspPeer {
  // The URL's address if it is numeric, or else empty: other text in its place may be part of a login, and must not get
  // into the log.
  std::string address;
  uint16_t port = 0;
};
RtspPeer rtsp_peer(std::string_view url);

// Returns the next message or video packet of a stream. A message whose head has more than 4096 bytes, or whose body
// has more than 4000, is Broken. The log has the reason for each Broken result.
StreamItem next_rtsp_item(std::span<const uint8_t> stream, const RtspPeer& from);

// These functions read the head of a message. They find a line by its name, in upper or lower case.
int rtsp_status(std::string_view head);  // returns 0 if the message isn't a reply, but a request from the server
std::vector<std::string_view> rtsp_headers(std::string_view head, std::string_view name);
// Returns the value of the first line with this name, or nothing if there is none.
std::string_view rtsp_header(std::string_view head, std::string_view name);

}  // namespace quorlan
