#include "netcam/n2f/codes.h"

#include <initializer_list>
#include <utility>

namespace quorlan {
namespace {

template <class Code>
std::string name_of(Code code, std::initializer_list<std::pair<Code, const char*>> names) {
  for (const auto& [known, name] : names) {
    if (known == code) return name;
  }
  return '(' + std::to_string(static_cast<unsigned>(code)) + ")Unkown";
}

}  // namespace

std::string ProtocolName(Protocol code) {
  return name_of(code, {{Protocol::Udp, "UDP"}, {Protocol::Tcp, "TCP"}, {Protocol::Rtsp, "RTSP"}});
}

std::string DirectionName(Direction code) {
  return name_of(code, {{Direction::Out, "Out"}, {Direction::In, "In"}, {Direction::InOut, "InOut"}});
}

std::string AddrModeName(AddrMode code) {
  return name_of(code, {{AddrMode::Give, "Give"}, {AddrMode::SActive, "SActive"}, {AddrMode::RActive, "RActive"}});
}

}  // namespace quorlan
