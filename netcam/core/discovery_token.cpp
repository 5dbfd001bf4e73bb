#include "netcam/core/discovery_token.h"

#include "platform/md5.h"

namespace quorlan {

std::array<uint8_t, 16> discovery_token(std::span<const uint8_t, 16> session_id) {
  return platform::md5(session_id);
}

}  // namespace quorlan
