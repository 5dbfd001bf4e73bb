#include <arpa/inet.h>
#include <gmock/gmock.h>
#include <sys/socket.h>
#include <unistd.h>

#include <cstdlib>
#include <string>

#include "netcam/usys/testing_usys.h"
#include "netcam/usys/usys_log.h"
#include "netcam/usys/usys_net.h"
#include "netcam/usys/usys_transceiver.h"
#include "platform/event.h"

namespace quorlan {
namespace {

using testing::ElementsAre;

TEST(Timers, FireInOrderAndKeepTheirPeriod) {
  reactor_timer_queue queue;
  std::string fired;
  const auto note = [&](char c) { return [&fired, c] { fired += c; }; };
  queue.schedule(0, 1000, true, note('p'));
  queue.schedule(0, 1012, false, note('a'));
  queue.schedule(0, 1012, false, note('b'));
  const auto cancelled = queue.schedule(0, 1000, false, note('x'));
  EXPECT_TRUE(queue.cancel(cancelled));
  EXPECT_FALSE(queue.cancel(cancelled));
  queue.expire(999);
  EXPECT_EQ(fired, "");
  // Only one timer is due at 1001 ms. Timers that are due within 10 ms would run with it, but the next ones are due in
  // 11 ms.
  queue.expire(1001);
  EXPECT_EQ(fired, "p");
  queue.expire(1012);
  EXPECT_EQ(fired, "pab");
  // The periodic timer was called at 1001 instead of 1000 ms, but is due again at 2000 ms.
  EXPECT_EQ(queue.wait(1012), 988);

  struct {
    int late, next;
  } cases[] = {{4, 996}, {30, 1000}, {0, 1000}};
  for (const auto& c : cases) {
    reactor_timer_queue one;
    one.schedule(0, 1000, true, [] {});
    one.expire(static_cast<uint64_t>(1000 + c.late));
    EXPECT_EQ(one.wait(static_cast<uint64_t>(1000 + c.late)), c.next) << c.late;
  }
}

TEST(Reactor, RunsTasksInOrderAndDropsWhatComesTooLate) {
  Running running;
  std::string ran;
  running.call([&] {
    running.reactor->post_task([&] { ran += 'b'; });
    running.reactor->post_task([&] { ran += 'a'; }, true);
  });
  running.call([] {});
  EXPECT_EQ(ran, "ab");
  running.stop();
  const auto held = std::make_shared<int>();
  running.reactor->post_task([held] {});
  running.reactor->schedule_timer(0, false, [held] {});
  EXPECT_EQ(held.use_count(), 1);
}

// Reads frames that begin with a byte for their length. The length 255 stands for a frame that is longer than allowed.
class Framed : public usys_transceiver_tcp {
 public:
  using usys_transceiver_tcp::usys_transceiver_tcp;
  platform::Event connected{false}, closed{false};
  std::atomic<int> closings = 0;
  platform::Mutex lock;
  std::vector<std::string> frames;

 protected:
  void on_connected() override { connected.set(); }
  void on_closed() override {
    ++closings;
    closed.set();
  }
  int64_t frame_length(std::span<const uint8_t> received) override {
    return received[0] == 255 ? 9 << 20 : 1 + received[0];
  }
  bool handle_input(std::span<const uint8_t> frame) override {
    const platform::Lock guard(lock);
    frames.emplace_back(frame.begin() + 1, frame.end());
    return frames.back() != "end";
  }
};

struct Listener {
  int socket = ::socket(AF_INET, SOCK_STREAM, 0);
  uint16_t port = 0;
  Listener() {
    sockaddr_in at{};
    at.sin_family = AF_INET;
    at.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    socklen_t size = sizeof at;
    bind(socket, reinterpret_cast<sockaddr*>(&at), size);
    getsockname(socket, reinterpret_cast<sockaddr*>(&at), &size);
    port = ntohs(at.sin_port);
  }
  ~Listener() { close(socket); }
};

TEST(Tcp, CutsTheStreamIntoFrames) {
  Running running;
  Listener listener;
  listen(listener.socket, 1);
  const auto client = make_counted<Framed>(running.reactor);
  running.call([&] { client->connect(INADDR_LOOPBACK, listener.port); });
  const int peer = accept(listener.socket, nullptr, nullptr);
  ASSERT_TRUE(client->connected.wait(20000));
  const std::string big(200, 'x');
  for (const std::string& part :
       {std::string("\3one\3two\5th"), std::string("re"), std::string("e\310") + big + "\3end"}) {
    ASSERT_EQ(send(peer, part.data(), part.size(), 0), static_cast<ssize_t>(part.size()));
    running.call([] {});
  }
  ASSERT_TRUE(client->closed.wait(20000));
  EXPECT_THAT(client->frames, ElementsAre("one", "two", "three", big, "end"));
  EXPECT_EQ(client->closings, 1);
  close(peer);
}

TEST(Tcp, ClosesOnAFrameThatIsTooLongAndOnAFailedConnect) {
  Running running;
  Listener listener;  // this socket doesn't listen yet, so connections are refused
  const auto refused = make_counted<Framed>(running.reactor);
  running.call([&] { refused->connect(INADDR_LOOPBACK, listener.port); });
  ASSERT_TRUE(refused->closed.wait(20000));
  EXPECT_FALSE(refused->connected.wait(0));

  listen(listener.socket, 1);
  const auto client = make_counted<Framed>(running.reactor);
  running.call([&] { client->connect(INADDR_LOOPBACK, listener.port); });
  const int peer = accept(listener.socket, nullptr, nullptr);
  send(peer, "\377", 1, 0);
  ASSERT_TRUE(client->closed.wait(20000));
  close(peer);
  running.stop();
  EXPECT_EQ(refused->closings, 1);
  EXPECT_EQ(client->closings, 1);
  EXPECT_TRUE(client->frames.empty());
}

TEST(Transceiver, QueueIsBounded) {
  const auto client = make_counted<Framed>(make_counted<usys_reactor>());
  for (int i = 0; i < 256; ++i) EXPECT_TRUE(client->send_datablock({1}));
  EXPECT_FALSE(client->send_datablock({1}));
  EXPECT_TRUE(client->send_datablock({}));  // an empty message isn't queued, so the call succeeds
}

TEST(Net, Addresses) {
  EXPECT_EQ(usys_parse_ipv4("192.168.0.10"), 0xC0A8000Au);
  for (const char* bad : {"", "1.2.3", "1.2.3.4.", "1.2.3.4.5", "1.2.3.256", "01.2.3.4", "1..3.4", "1.2.3.4 ", "::1",
                          "1.2.3.99999999999"}) {
    EXPECT_FALSE(usys_parse_ipv4(bad)) << bad;
  }
  EXPECT_EQ(ipv4_text(0xC0A8000A), "192.168.0.10");
  const std::string before = getenv("QUORLAN_LOCAL_IPV4");
  setenv("QUORLAN_LOCAL_IPV4", "127.0.0.1, 127.0.1.1,nonsense", 1);
  EXPECT_THAT(usys_get_ipv4_list(), ElementsAre(0x7F000001, 0x7F000101));
  setenv("QUORLAN_LOCAL_IPV4", "", 1);
  EXPECT_THAT(usys_get_ipv4_list(), ElementsAre());
  setenv("QUORLAN_LOCAL_IPV4", before.c_str(), 1);
}

TEST(Net, Base64) {
  struct {
    const char *text, *bytes;
  } cases[] = {{"TWFu", "Man"},  {"TW\r\nE=", "Ma"}, {"TQ==", "M"},     {"", ""},
               {"TWE", nullptr}, {"T=", nullptr},    {"TWFuT", nullptr}};
  for (const auto& c : cases) {
    const auto decoded = usys_base64_decode(c.text);
    ASSERT_EQ(decoded.has_value(), c.bytes != nullptr) << c.text;
    if (decoded) {
      EXPECT_EQ(std::string(decoded->begin(), decoded->end()), c.bytes);
    }
  }
}

TEST(Log, HidesLogins) {
  struct {
    const char *text, *shown;
  } cases[] = {
      {"Opening 'http://user:secret@cam/video' for reading", "Opening 'http://***@cam/video' for reading"},
      {"rtsp://a:p@ss/w'rd@cam:554/live and rtsp://b/x", "rtsp://***@cam:554/live and rtsp://b/x"},
      {"http://cam/get?user=a&pwd=secret done", "http://cam/get?*** done"},
      {"SETUP rtsp://cam/user=a&password=secret/track1 RTSP/1.0", "SETUP rtsp://cam/user=*** RTSP/1.0"},
      {"request: GET /get?user=a&pwd=secret HTTP/1.1", "request: GET /get?*** HTTP/1.1"},
      {"DESCRIBE x\r\nAUTHORIZATION: Basic c2VjcmV0\r\nCSeq: 2", "DESCRIBE x\r\nAUTHORIZATION: ***\r\nCSeq: 2"},
      {"plain: nothing", "plain: nothing"}};
  for (const auto& c : cases) EXPECT_EQ(without_secrets(c.text), c.shown);
}

}  // namespace
}  // namespace quorlan
