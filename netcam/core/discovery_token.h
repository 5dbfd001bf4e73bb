// The proof that a camera answers this very find request.
#pragma once
#include <array>
#include <cstdint>
#include <span>

namespace quorlan {

// The function that the library and its cameras share: from the 16 bytes of a request's session id to those that a
// response must begin with. Real cameras have one of their own, which is not public: until it stands here they are not
// listed. The simulated camera uses this one.
std::array<uint8_t, 16> discovery_token(std::span<const uint8_t, 16> session_id);

}  // namespace quorlan
