#include "netcam/n2f/rtsp_sock.h"

#include <utility>

#include "netcam/n2f/sdp.h"
#include "netcam/usys/usys_log.h"
#include "platform/bytes.h"
#include "platform/clock.h"
#include "platform/text.h"

namespace quorlan {
namespace {

constexpr int kOk = 200, kUnauthorized = 401;
constexpr uint32_t kChecksToPlay = 2;
constexpr size_t kLongestSession = 511;
// Seconds after which a session ends if the server names no time-out. CheckAlive() is called twice in this time, which
// keeps the session alive.
constexpr int64_t kUsualTimeout = 60;

// Returns the time-out from the text after a session's id, such as ";timeout=20".
int64_t session_timeout(std::string_view parameters) {
  while (!parameters.empty()) {
    std::string_view value = take_until(parameters, ";");
    if (platform::same_text(platform::trim(take_until(value, "=")), "timeout")) {
      return platform::parse_integer(platform::trim(value)).value_or(kUsualTimeout);
    }
  }
  return kUsualTimeout;
}

}  // namespace

CRtspSock::CRtspSock(const CAddChMsg& request, CPtrQue& pool, OpenRtpChannel open_rtp_channel)
    : CBaseSocket(request, pool),
      open_rtp_channel_(std::move(open_rtp_channel)),
      server_{request.peer_address, request.peer_port},
      login_(request.user, request.password) {}

CRtspSock::~CRtspSock() {
  if (state_ >= State::Setup) send_in_session("TEARDOWN");
}

bool CRtspSock::send_request(const std::string& method, const std::string& url, const std::string& lines) {
  return Send(platform::as_bytes(method + ' ' + url + " RTSP/1.0\r\nCSeq: " + std::to_string(++sequence_) + "\r\n" +
                                 lines + login_.CalcAuthorization(method, request_.url) + "\r\n"));
}

bool CRtspSock::send_in_session(const std::string& method, const std::string& lines) {
  return send_request(method, session_control_, "Session: " + session_ + "\r\n" + lines);
}

bool CRtspSock::OnConnected() {
  if (interleaved()) raise_connected();
  state_ = State::Options;
  return send_request("OPTIONS", request_.url, {});
}

CBaseSocket::Got CRtspSock::Recv(RtpPacketBuf& buffer) {
  const StreamItem item = next_rtsp_item(stream_.bytes(), server_);
  stream_.consume(item.length);
  switch (item.kind) {
    case StreamItem::Kind::Incomplete:
      return fill(stream_);
    case StreamItem::Kind::Skipped:
      return Got::Other;
    case StreamItem::Kind::Packet:
      return interleaved() ? Accept(item.body, buffer) : Got::Other;
    case StreamItem::Kind::Message:
      if (ParseAck(as_text(item.head), as_text(item.body))) return Got::Other;
      USYS_LOG("Rtsp ParseAck failed");
      break;
    case StreamItem::Kind::Broken:
      break;
  }
  return Got::Closed;
}

// Handles a reply. Only one request is waiting for its reply at a time, so the state shows which request that is.
bool CRtspSock::ParseAck(std::string_view head, std::string_view body) {
  const int status = rtsp_status(head);
  if (status < kOk) return true;  // the server has sent a request, or says that it is still working
  switch (state_) {
    case State::Options:
      return SendDescribeCmd(State::Describe);
    case State::Describe:
    case State::DescribeWithLogin:
      return ParseDescribeAck(status, head, body);
    case State::Setup:
      return ParseSetupAck(status, head);
    case State::Play:
      if (status == kOk) {
        state_ = State::Playing;
      } else {
        USYS_LOG("ParsePlayAck, failed");
      }
      return status == kOk;
    default:
      return true;
  }
}

bool CRtspSock::SendDescribeCmd(State state) {
  state_ = state;
  USYS_LOG("SendDescribeCmd, step = %u, auth = %s", static_cast<unsigned>(state), login_.scheme());
  return send_request("DESCRIBE", request_.url, "Accept: application/sdp\r\n");
}

bool CRtspSock::ParseDescribeAck(int status, std::string_view head, std::string_view body) {
  USYS_LOG("ParseDescribeAck: %s", std::string(head).c_str());
  if (status == kUnauthorized && state_ == State::Describe) {
    return login_.InitAuthorization(head) && SendDescribeCmd(State::DescribeWithLogin);
  }
  const auto video = status == kOk ? ParseDescribeSdpAck(request_.url, head, body) : std::nullopt;
  if (!video) return false;
  format = video->format;
  session_control_ = video->session_control;
  return RequestTransport(video->track_control);
}

bool CRtspSock::RequestTransport(const std::string& track) {
  std::string transport = "RTP/AVP/TCP;unicast;interleaved=0-1";
  if (!interleaved()) {
    const uint16_t port = open_rtp_channel_(*this);
    if (!port) return false;
    transport = "RTP/AVP;unicast;client_port=" + std::to_string(port) + '-' + std::to_string(port + 1);
  }
  state_ = State::Setup;
  return send_request("SETUP", track, "Transport: " + transport + "\r\n");
}

bool CRtspSock::ParseSetupAck(int status, std::string_view head) {
  if (status != kOk) {
    USYS_LOG("ParseSetupAck, failed");
    return false;
  }
  std::string_view line = rtsp_header(head, "Session");
  const std::string_view id = take_until(line, " ;,\t");
  if (id.size() <= kLongestSession) session_ = id;
  if (const int64_t timeout = session_timeout(line); timeout > 0 && timeout < kUsualTimeout) {
    renew_every_ = static_cast<uint64_t>(timeout) * 1000 / 2;
    renew_at_ = platform::tick_ms() + renew_every_;
  }
  state_ = State::Play;
  return send_in_session("PLAY", "Range: npt=0.000-\r\n");
}

std::optional<uint64_t> CRtspSock::do_what_is_due() {
  if (state_ != State::Playing || !renew_every_) return {};
  const uint64_t now = platform::tick_ms();
  if (now >= renew_at_) {
    send_in_session("GET_PARAMETER");
    renew_at_ = now + renew_every_;
  }
  return renew_at_ - now;
}

bool CRtspSock::CheckAlive() {
  if (state_ != State::Playing) {
    if (++checks_before_play_ < kChecksToPlay) return true;
    USYS_LOG("Rtsp session does not play, Close this channel, ID=[%u]", request_.channel);
    return false;
  }
  send_in_session("GET_PARAMETER");
  // Interleaved video comes through this connection. Any other video comes through a UDP channel, which checks for data
  // itself.
  return !interleaved() || CBaseSocket::CheckAlive();
}

}  // namespace quorlan
