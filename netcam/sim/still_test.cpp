#include <gmock/gmock.h>

#include <string>

#include "netcam/oep/gep_capture.h"
#include "netcam/oep/gep_message.h"
#include "netcam/sim/sim_camera.h"
#include "netcam/usys/testing_usys.h"
#include "netcam/usys/usys_reactor.h"
#include "platform/event.h"
#include "platform/md5.h"

namespace quorlan {
namespace {

// What the callback has got for one request.
struct Still {
  platform::Event done{false};
  std::atomic<int> calls = 0;
  int result = 0;
  std::string data;
  BitmapInfoHeader header;
  bool has_header = false;

  static void callback(int result, const void* data, size_t length, const BitmapInfoHeader* header, void* ctx) {
    Still& self = *static_cast<Still*>(ctx);
    ++self.calls;
    self.result = result;
    self.data.assign(static_cast<const char*>(data), length);
    self.has_header = header;
    if (header) self.header = *header;
    self.done.set();
  }
};

TEST(Still, RequestBytes) {
  const std::string sent = platform::hex(pack_capture_request(1, 1));
  EXPECT_EQ(sent,
            "474500030000001000000001"
            "00000001"
            "00000001" +
                platform::hex(std::vector<uint8_t>(48, '0')) +
                "00000007"
                "00000000"
                "0040"
                "00000001"
                "01");
}

TEST(Still, EveryAnswerReachesTheCallbackOnce) {
  netsim::Camera camera(1);
  if (!camera.has_still_port()) GTEST_SKIP() << "port 555 is not ours";
  const std::vector<uint8_t> brief{'a', 'b', 'c'}, longer(300, 'x');
  using A = netsim::StillAnswer;
  struct {
    const char* name;
    A answer;
    int result;
    size_t length;
  } cases[] = {{"plain, in three pieces", A{.sends = 3, .data = longer}, 0, 300},
               {"brief", A{.data = brief}, 0, 3},
               {"compressed", A{.compressed = true, .data = longer}, 0, 300},
               {"other magic", A{.magic = 0x5652, .data = brief}, 0, 3},
               {"lengths of whole elements", A{.whole_lengths = true, .data = longer}, 0, 300},
               {"refused by the camera", A{.result = 5, .has_image = false}, 5, 0},
               {"wrong magic", A{.magic = 0x4746}, -1, 0},
               {"not ours, then closed", A{.wrong_sequence = 1, .close_after = true}, -1, 0},
               {"closed without an answer", A{.silent = true, .close_after = true}, -1, 0},
               {"nothing inside", A{.compressed = true, .total = 76}, -1, 0},
               {"too much inside", A{.compressed = true, .total = 0x2000001}, -1, 0}};
  Running running;
  const auto stills = make_counted<still_captures>();
  for (const auto& c : cases) {
    camera.set_still(c.answer);
    Still still;
    stills->capture(running.reactor, camera.address(), Still::callback, &still);
    ASSERT_TRUE(still.done.wait(20000)) << c.name;
    EXPECT_EQ(still.result, c.result) << c.name;
    EXPECT_EQ(still.data.size(), c.length) << c.name;
    EXPECT_EQ(still.has_header, c.length > 0) << c.name;
    if (still.has_header) {
      EXPECT_EQ(still.header.biWidth, 640);
      EXPECT_EQ(still.header.biCompression, make_fourcc('J', 'P', 'E', 'G'));
      EXPECT_EQ(still.header.biSizeImage, c.length);
    }
    stills->stop(running.reactor);  // stopping must not call the callback again, since the request has its answer
    platform::Event past{false};
    running.reactor->post_task([&] { past.set(); });
    past.wait();
    EXPECT_EQ(still.calls, 1) << c.name;
  }
}

TEST(Still, StoppingAnswersAtOnce) {
  netsim::Camera camera(1);
  camera.set_still({.silent = true});
  Running running;
  const auto stills = make_counted<still_captures>();
  Still stopped, nobody, last, late;
  stills->capture(running.reactor, camera.address(), Still::callback, &stopped);
  // Nobody listens at this address, so the connection is refused.
  stills->capture(running.reactor, "127.0.0.77", Still::callback, &nobody);
  EXPECT_TRUE(nobody.done.wait(20000));
  stills->stop(running.reactor);
  EXPECT_TRUE(stopped.done.wait(20000));
  stills->capture(running.reactor, camera.address(), Still::callback, &last);
  running.stop();  // ends the reactor, as the library does when it stops
  stills->capture(running.reactor, camera.address(), Still::callback, &late);
  for (const Still* still : {&stopped, &nobody, &last, &late}) {
    EXPECT_EQ(still->calls, 1);
    EXPECT_EQ(still->result, -1);
  }
}

}  // namespace
}  // namespace quorlan
