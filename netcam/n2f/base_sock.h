// The base class for the socket of a channel. The socket is used by a single thread (CNetThread) and lives as long as
// the channel.
#pragma once
#include <ctime>
#include <memory>
#include <optional>
#include <span>
#include <string>

#include "netcam/n2f/ch_msg.h"
#include "netcam/n2f/channel_protocol.h"
#include "netcam/n2f/gapi.h"
#include "netcam/n2f/rtp_ring.h"

namespace quorlan {

class CBaseSocket {
 public:
  enum class Got {
    Packet,   // a data packet, which is in the buffer
    Other,    // anything else; it has been handled already
    Nothing,  // nothing has come, so wait until the socket is readable again
    Closed,
  };

  CBaseSocket(const CAddChMsg& request, CPtrQue& pool);
  virtual ~CBaseSocket();

  virtual N2fResult Create();
  virtual bool Listen() { return true; }
  // Begins a TCP connection, and doesn't wait for the peer.
  virtual bool Connect(const std::string& address, uint16_t port);
  bool connecting() const { return connecting_; }
  bool finish_connect();  // called when the socket is writable; returns false if the peer has refused
  virtual Got Recv(RtpPacketBuf& buffer) = 0;  // receives the next packet, and returns what has come
  virtual bool CheckAlive();  // called every 30 s; returns false if the peer is silent and the channel must be closed
  // Does the work that is due between two calls of CheckAlive(). Returns the milliseconds until more work is due, or
  // nothing if there is none.
  virtual std::optional<uint64_t> do_what_is_due() { return {}; }
  bool Send(std::span<const uint8_t> bytes);  // returns false unless all bytes were sent
  void SendControl(ControlType type);
  // Counts a packet and puts it into the ring. Returns false if the packet was refused; then the caller keeps the
  // buffer.
  bool CountAndQueue(RtpPacketBuf* received);
  void LogChannel() const;
  void raise_local(ChannelEvent event) const;

  const CAddChMsg& request() const { return request_; }
  int handle() const { return handle_; }
  CRtpDataRing& ring() { return ring_; }

  RtpFormat format;
  // The socket for RTCP. Its port number is one higher than that of this socket. Only CheckAlive() reads what it
  // receives.
  std::unique_ptr<CBaseSocket> companion;

 protected:
  virtual bool OnConnected() { return true; }
  void mark_connected();
  void set_peer(const CSocketAddrInfo& peer);
  void raise_connected() const;
  // Returns whether the packet comes from somebody else than the requested peer.
  bool is_stranger(const CSocketAddrInfo& source) const;
  void SetBuffersByDirection();
  Got fill(StreamBuffer& stream);  // reads from the TCP connection into `stream`
  bool is_control(std::span<const uint8_t> packet) const;
  std::optional<ControlType> ParseControl(std::span<const uint8_t> packet);
  // Handles a received packet. A data packet is copied into `buffer`, unless it is there already.
  Got Accept(std::span<const uint8_t> packet, RtpPacketBuf& buffer);

  CAddChMsg request_;  // the client's request, in which set_peer() replaces the peer's address by the real one
  int handle_ = -1;
  bool connected_ = false;
  uint32_t keep_alive_count_ = 0;  // number of checks since the peer last sent a keep-alive message or an RTCP report

 private:
  CRtpDataRing ring_;
  bool connecting_ = false;
  time_t connect_time_ = 0;
  // How often CheckAlive() was called without a connection, and how often it was called since data last came.
  uint32_t connect_wait_count_ = 0, receive_idle_count_ = 0;
  uint64_t packets_ = 0;
  uint16_t reported_sequence_ = 0;
};

}  // namespace quorlan
