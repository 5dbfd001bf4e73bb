// Tests the network part of the library with simulated cameras.
#include <gmock/gmock.h>
#include <sys/socket.h>
#include <unistd.h>

#include <cstdlib>
#include <functional>
#include <thread>

#include "netcam/core/discovery.h"
#include "netcam/core/network.h"
#include "netcam/n2f/testing_n2f.h"
#include "netcam/sim/sim_camera.h"
#include "netcam/sim/sim_net.h"
#include "netcam/usys/usys_net.h"
#include "platform/text.h"

namespace quorlan {
namespace {

using ::testing::ElementsAre;

std::atomic<int> g_changes = 0;

// Starts the library, and stops it at the end of the test.
struct Library {
  Library() {
    g_changes = 0;
    network_start([](void*) { ++g_changes; }, nullptr);
  }
  ~Library() { network_stop(); }
  static std::vector<std::string> listed() {  // returns a text for each listed camera: its serial number and its state
    std::vector<std::string> all;
    for (const QuorlanInst& inst : device_table()->list()) {
      all.push_back(platform::to_utf8(platform::until_zero({inst.serial, 64})) + ' ' + std::to_string(inst.state));
    }
    return all;
  }
  static bool lists(std::vector<std::string> expected) { return listed() == expected; }
};

class Heard : public cmdlistener {
 public:
  void on_para_changed(int id, int32_t value) override {
    const platform::Lock guard(lock_);
    told_.emplace_back(id, value);
  }
  std::vector<std::pair<int, int32_t>> take() {
    const platform::Lock guard(lock_);
    return std::exchange(told_, {});
  }
  bool was_told(int id, int32_t value) {
    const platform::Lock guard(lock_);
    return std::find(told_.begin(), told_.end(), std::pair(id, value)) != told_.end();
  }

 private:
  platform::Mutex lock_;
  std::vector<std::pair<int, int32_t>> told_;
};

TEST(Devices, ParametersTravelBothWays) {
  netsim::Camera camera(1);
  for (int round = 0; round < 2; ++round) {  // the second round starts the library again
    const Library library;
    ASSERT_TRUE(eventually([] { return Library::lists({"qzSIM1 1"}); }));
    EXPECT_EQ(g_changes, 2);  // the list has changed twice: the camera has appeared, and then become ready
    const auto table = device_table();
    const auto heard = make_counted<Heard>();
    table->join("qzSIM1", heard);

    EXPECT_TRUE(table->put_para("qzSIM1", QUORLAN_PARA_EXPOTIME, 20000 + round));
    EXPECT_TRUE(eventually([&] { return heard->was_told(QUORLAN_PARA_EXPOTIME, 20000 + round); }));
    EXPECT_EQ(camera.para(QUORLAN_PARA_EXPOTIME), 20000 + round);
    camera.set_para(QUORLAN_PARA_HUE, 7 + round);
    EXPECT_TRUE(eventually([&] { return heard->was_told(QUORLAN_PARA_HUE, 7 + round); }));
    EXPECT_EQ(table->get_para("qzSIM1", QUORLAN_PARA_HUE), 7 + round);
    EXPECT_EQ(heard->take().size(), 2u);  // each change of a parameter is reported once

    // Sets parameters that the camera lacks, and ids that don't exist. All of them are ignored.
    for (const int id : {16, 0, 23, 255, -1, 1 << 20}) EXPECT_TRUE(table->put_para("qzSIM1", id, 5));
    EXPECT_EQ(table->get_para("qzSIM1", -2), -1);
    EXPECT_FALSE(table->put_para("qzOTHER", QUORLAN_PARA_HUE, 5));
    EXPECT_EQ(table->get_para("qzOTHER", QUORLAN_PARA_HUE), std::nullopt);
    table->leave(heard.get());
    camera.set_para(QUORLAN_PARA_HUE, 0);
    EXPECT_TRUE(eventually([&] { return table->get_para("qzSIM1", QUORLAN_PARA_HUE) == 0; }));
    EXPECT_TRUE(heard->take().empty());
  }
  EXPECT_EQ(device_table().get(), nullptr);
}

TEST(Devices, FallSilentAndComeBack) {
  netsim::CameraOptions bare;
  bare.serial = "qzBARE";
  bare.version = 1;
  bare.flags = 0;
  for (netsim::Range& range : bare.ranges) range.absent = true;
  netsim::Camera camera(1), without_parameters(2, bare);
  const Library library;
  ASSERT_TRUE(eventually([] { return Library::lists({"qzBARE 1", "qzSIM1 1"}); }));
  const auto heard = make_counted<Heard>();
  device_table()->join("qzSIM1", heard);

  const int before = g_changes;
  camera.silent_control = without_parameters.silent_control = true;
  EXPECT_TRUE(eventually([] { return Library::lists({"qzBARE 2", "qzSIM1 2"}); }));
  // There may be more changes than these two: the last change at the cameras' arrival may have been reported only after
  // `before` was read.
  EXPECT_GE(g_changes, before + 2);
  // A video packet shows that the camera is alive, but doesn't make it reachable again.
  device_table()->heard("qzSIM1");
  camera.silent_control = without_parameters.silent_control = false;
  EXPECT_TRUE(eventually([] { return Library::lists({"qzBARE 1", "qzSIM1 1"}); }));
  EXPECT_TRUE(heard->take().empty());  // no parameter has changed meanwhile

  camera.silent_control = camera.silent_discovery = true;
  EXPECT_TRUE(eventually([] { return Library::lists({"qzBARE 1"}); }));
  EXPECT_FALSE(device_table()->find("qzSIM1"));
  camera.set_para(QUORLAN_PARA_GAMMA, 55);
  camera.silent_control = camera.silent_discovery = false;
  EXPECT_TRUE(eventually([] { return Library::lists({"qzBARE 1", "qzSIM1 1"}); }));
  // The listener is told about the parameter that has changed while the camera was missing from the list.
  EXPECT_TRUE(heard->was_told(QUORLAN_PARA_GAMMA, 55));
  device_table()->leave(heard.get());
}

TEST(Devices, AFloodOfAnswersFillsTheTableAndNoMore) {
  const Library library;
  std::atomic<bool> done = false;
  network_reactor()->post_task([&] {
    for (int i = 0; i < 1500; ++i) {
      const auto response = make_counted<DiscCmdFndRes>();
      response->serial = i ? "qz" + std::to_string(i) : "";
      response->address = ipv4_text(0x7F010001 + i);
      device_table()->add(response);
    }
    EXPECT_EQ(Library::listed().size(), 48u);
    EXPECT_EQ(g_changes, 48);
    EXPECT_FALSE(device_table()->find(""));
    done = true;
  });
  EXPECT_TRUE(eventually([&] { return done.load(); }));
}

TEST(Devices, TakeNetworkSettings) {
  netsim::Camera camera(1), other(2);
  const Library library;
  ASSERT_TRUE(eventually([] { return Library::lists({"qzSIM1 1", "qzSIM2 1"}); }));
  QuorlanNetwork settings = device_table()->find("qzSIM1")->network;
  EXPECT_EQ(std::u16string(settings.address), u"127.0.0.2");
  EXPECT_EQ(settings.dhcp, 0);
  std::copy_n(u"255.255.0.0", 12, settings.mask);
  put_network("qzSIM1", settings);
  EXPECT_TRUE(eventually([&] { return camera.network().mask == "255.255.0.0"; }));
  EXPECT_TRUE(eventually([] {
    const auto device = device_table()->find("qzSIM1");
    return device && std::u16string(device->network.mask) == u"255.255.0.0";
  }));
  EXPECT_EQ(other.network().mask, "255.0.0.0");
}

TEST(Devices, AppearOnceTheMachineHasAddresses) {
  const std::string usual = getenv("QUORLAN_LOCAL_IPV4");
  unsetenv("QUORLAN_LOCAL_IPV4");
  const bool alone = usys_get_ipv4_list().empty();
  setenv("QUORLAN_LOCAL_IPV4", alone ? "" : usual.c_str(), 1);
  if (!alone) GTEST_SKIP() << "changes addresses only in a network of its own";
  netsim::Camera camera(1);
  {
    const Library library;
    // When this task runs, the reactor's thread has read the machine's addresses once. Then the machine gets a second
    // address, and the library must look for cameras from both.
    platform::Event looked{false};
    network_reactor()->post_task([&] {
      setenv("QUORLAN_LOCAL_IPV4", "127.0.0.1,127.0.1.1", 1);
      looked.set();
    });
    looked.wait();
    ASSERT_EQ(system("ip address add 127.0.1.1/32 dev lo"), 0);
    EXPECT_TRUE(eventually([] { return Library::lists({"qzSIM1 1"}); }));
  }
  EXPECT_EQ(system("ip address delete 127.0.1.1/32 dev lo"), 0);
  setenv("QUORLAN_LOCAL_IPV4", usual.c_str(), 1);
}

TEST(Devices, SpeakForThemselvesOnly) {
  // A host on the network answers the library's requests twice: first with the address of another host, which must be
  // ignored, and then with its own.
  const int ear = netsim::open_port(SOCK_DGRAM, "0.0.0.0", kDiscoveryPort);
  const int mouth = netsim::open_port(SOCK_DGRAM, "127.0.0.7", 0);
  platform::Event stop{true};
  std::thread liar([&] {
    while (netsim::wait_readable({&ear, 1}, stop, -1) >= 0) {
      uint8_t request[24];
      sockaddr_in from{};
      socklen_t size = sizeof from;
      if (recvfrom(ear, request, sizeof request, 0, reinterpret_cast<sockaddr*>(&from), &size) != 24) continue;
      netsim::CameraOptions options;
      for (const auto& [serial, address] : {std::pair("qzFALSE", "127.0.0.9"), std::pair("x1", "127.0.0.7")}) {
        options.serial = serial;
        options.stream = "/etc/passwd";
        const auto answer = netsim::find_response(options, address, std::span(request).last<16>());
        sendto(mouth, answer.data(), answer.size(), 0, reinterpret_cast<const sockaddr*>(&from), size);
      }
    }
  });
  {
    const Library library;
    EXPECT_TRUE(eventually([] { return device_table()->find("x1").has_value(); }));
    EXPECT_FALSE(device_table()->find("qzFALSE"));
  }
  stop.set();
  liar.join();
  close(ear);
  close(mouth);
}

TEST(FindResponse, VersionsAndLists) {
  const SessionId id{1, 2, 3};
  netsim::CameraOptions full;
  full.serial = std::string(70, 'q');
  const auto device = [&](std::vector<uint8_t> datagram) {
    const auto response = unpack_find_response(datagram, id);
    return response ? make_inst(*response) : Device{};
  };
  const auto absent = [](const Device& d) {
    std::vector<int> ids;
    for (int i = 1; i <= QUORLAN_PARA_LAST; ++i) {
      if (d.inst.para[i].absent) ids.push_back(i);
    }
    return ids;
  };
  Device d = device(netsim::find_response(full, "127.0.0.2", id));
  EXPECT_THAT(absent(d), ElementsAre(16));
  EXPECT_EQ(d.inst.para[QUORLAN_PARA_TEMP].max, 15000);
  EXPECT_EQ(std::u16string(d.inst.serial), std::u16string(63, 'q'));  // the serial number was cut to 63 characters
  EXPECT_TRUE(d.inst.para[0].absent && d.inst.para[23].absent);
  EXPECT_EQ(std::pair(d.still.width[0], d.still.height[0]), std::pair(640u, 480u));

  netsim::CameraOptions o = full;
  o.flags = 0;
  o.video.assign(40, {800, 600});
  d = device(netsim::find_response(o, "127.0.0.2", id));
  EXPECT_THAT(absent(d), ElementsAre(16, 19, 20, 21));
  EXPECT_EQ(d.video.count, 32u);
  EXPECT_EQ(d.video.height[31], 600u);

  o.version = 1;
  auto first = netsim::find_response(o, "127.0.0.2", id);
  d = device(first);
  EXPECT_THAT(absent(d), ElementsAre(16, 17, 18, 19, 20, 21, 22));
  EXPECT_EQ(d.still.count, 0u);
  first.resize(first.size() + 32);  // some cameras of version 1 have two more parameters
  EXPECT_THAT(absent(device(first)), ElementsAre(16, 19, 20, 21, 22));

  auto wrong = netsim::find_response(full, "127.0.0.2", id);
  wrong[8] ^= 1;  // changes the token by which an answer proves that the camera has seen the request
  EXPECT_FALSE(unpack_find_response(wrong, id));
}

}  // namespace
}  // namespace quorlan
