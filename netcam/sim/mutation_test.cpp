// Everything that comes from the network, cut short and changed at random. The sanitizers are the judges.
#include <gtest/gtest.h>

#include <functional>
#include <numeric>
#include <random>

#include "netcam/core/cmd.h"
#include "netcam/core/discovery.h"
#include "netcam/oep/gep_message.h"
#include "netcam/sim/sim_camera.h"

namespace quorlan {
namespace {

TEST(Parsers, SurviveDamagedMessages) {
  const SessionId id{7};
  netsim::CameraOptions camera;
  camera.serial = "qzSIM1";
  camera.stream = "rtsp://127.0.0.2/live";
  netsim::StillAnswer still, packed;
  still.data = std::vector<uint8_t>(300, 9);
  packed.data = still.data;
  packed.compressed = true;
  const auto found = [&](std::span<const uint8_t> data) {
    if (const auto response = unpack_find_response(data, id)) make_inst(*response);
  };
  const auto control = [](std::span<const uint8_t> data) { unpack_control(data); };
  const auto capture = [](std::span<const uint8_t> data) {
    const int64_t length = gep_frame_length(data);
    const auto response = unpack_capture_response(data);
    if (!response) return;
    EXPECT_GE(length, 76);
    EXPECT_LE(std::accumulate(response->data.begin(), response->data.end(), uint64_t{0}), 255 * response->data.size());
  };
  struct {
    const char* name;
    std::vector<uint8_t> valid;
    std::function<void(std::span<const uint8_t>)> parse;
  } cases[] = {{"find response", netsim::find_response(camera, "127.0.0.2", id), found},
               {"control", netsim::control_message(1, 1, 1, 5, 1000), control},
               {"still image", netsim::still_response(still, 1), capture},
               {"compressed still image", netsim::still_response(packed, 1), capture}};
  std::mt19937 random(1);
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    for (size_t length = 0; length <= c.valid.size(); ++length) {
      // In a block of its own size, so that one byte too far is seen.
      c.parse(std::vector<uint8_t>(c.valid.begin(), c.valid.begin() + static_cast<ptrdiff_t>(length)));
    }
    for (int i = 0; i < 2000; ++i) {
      std::vector<uint8_t> changed = c.valid;
      for (unsigned n = 1 + random() % 4; n; --n) changed[random() % changed.size()] = static_cast<uint8_t>(random());
      c.parse(changed);
    }
  }
}

}  // namespace
}  // namespace quorlan
