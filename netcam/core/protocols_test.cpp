#include <gmock/gmock.h>

#include "netcam/core/camera_control.h"
#include "netcam/core/discovery.h"
#include "platform/md5.h"

namespace quorlan {
namespace {

TEST(Protocols, BytesSent) {
  SessionId id;
  id.fill(0xAB);
  EXPECT_EQ(platform::hex(pack_find_request(1, id)).substr(0, 20), "515a010100000001abab");
  EXPECT_EQ(pack_find_request(1, id).size(), 24u);
  EXPECT_EQ(platform::hex(pack_control({.sequence = 1, .command = ControlMessage::Command::Get, .id = kAllParas})),
            "515a4e430000000"
            "10001ff00");
  EXPECT_EQ(platform::hex(pack_control(
                {.sequence = 2, .command = ControlMessage::Command::Set, .id = QUORLAN_PARA_EXPOTIME, .value = 10000})),
            "515a4e43000000020000010400002710");

  QuorlanNetwork settings{0, u"10.0.0.7", u"255.0.0.0", u"10.0.0.1"};
  const auto text = [&] {
    const auto sent = pack_network_request(3, "qz1", settings);
    return std::string(sent.begin(), sent.end());
  };
  using namespace std::string_literals;
  EXPECT_EQ(text(),
            "QZ\1\3\0\0\0\3\3qz1\0\10"
            "10.0.0.7\11"
            "255.0.0.0\10"
            "10.0.0.1"s);
  settings.dhcp = 1;
  EXPECT_EQ(text(), "QZ\1\3\0\0\0\3\3qz1\1\0\0\0"s);
  EXPECT_TRUE(pack_network_request(3, std::string(252, 'q'), settings).empty());
  EXPECT_EQ(pack_network_request(3, std::string(251, 'q'), settings).size(), 264u);
}

}  // namespace
}  // namespace quorlan
