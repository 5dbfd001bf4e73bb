// An RTSP session. It sends OPTIONS, DESCRIBE (again with a login, if the server asks for one), SETUP and PLAY. Then it
// sends GET_PARAMETER every 30 s, or more often if the server has a short time-out, and TEARDOWN at its end. If any
// step fails, the session is closed. The video comes through a UDP channel, which the session opens with
// OpenRtpChannel, or through the RTSP connection, between the replies of the server.
#pragma once
#include <functional>
#include <string>
#include <string_view>

#include "netcam/n2f/base_sock.h"
#include "netcam/n2f/rtsp_login.h"
#include "netcam/n2f/rtsp_message.h"

namespace quorlan {

class CRtspSock final : public CBaseSocket {
 public:
  // Opens a channel for the session's RTP packets and returns its port, or 0 after a failure.
  using OpenRtpChannel = std::function<uint16_t(const CBaseSocket& session)>;

  CRtspSock(const CAddChMsg& request, CPtrQue& pool, OpenRtpChannel open_rtp_channel);
  ~CRtspSock() override;
  Got Recv(RtpPacketBuf& buffer) override;
  bool CheckAlive() override;
  std::optional<uint64_t> do_what_is_due() override;

 private:
  // How far the session has come. In the states Options to Play, the request of this name was sent and its reply is
  // awaited.
  enum class State { Connecting, Options, Describe, DescribeWithLogin, Setup, Play, Playing };

  bool interleaved() const { return request_.protocol == Protocol::Tcp; }
  bool OnConnected() override;
  bool ParseAck(std::string_view head, std::string_view body);
  bool ParseDescribeAck(int status, std::string_view head, std::string_view body);
  bool ParseSetupAck(int status, std::string_view head);
  bool SendDescribeCmd(State state);
  bool RequestTransport(const std::string& track);
  bool send_request(const std::string& method, const std::string& url, const std::string& lines);
  bool send_in_session(const std::string& method, const std::string& lines = {});

  const OpenRtpChannel open_rtp_channel_;
  const RtspPeer server_;
  RtspLogin login_;
  State state_ = State::Connecting;
  uint32_t sequence_ = 0, checks_before_play_ = 0;
  // CheckAlive() renews the session every 30 s. If the server's time-out is too short for that, more requests are sent:
  // one every renew_every_ milliseconds, and the next one at renew_at_. Otherwise both are 0.
  uint64_t renew_every_ = 0, renew_at_ = 0;
  std::string session_, session_control_;
  StreamBuffer stream_;
};

}  // namespace quorlan
