// The library's own sockets. Each has a queue of outgoing messages, which any thread may fill; everything else happens
// on the reactor's thread.
#pragma once
#include <cstdint>
#include <deque>
#include <optional>
#include <span>
#include <vector>

#include "netcam/usys/usys_reactor.h"
#include "platform/mutex.h"

namespace quorlan {

class usys_transceiver : public usys_socket_handler {
 public:
  explicit usys_transceiver(usys_smartptr<usys_reactor> reactor) : reactor_(std::move(reactor)) {}
  ~usys_transceiver() override;
  // Any thread may call this. Returns false if 256 messages wait already, and this one is dropped.
  bool send_datablock(std::vector<uint8_t> message);
  void close_when_sent();  // Any thread may call this. The socket closes once all that was queued before has left.
  bool is_open() const { return socket_ >= 0; }
  void close() override;  // drops what is queued; on_closed() follows if the socket was open

 protected:
  virtual void on_closed() {}
  bool open_socket(int type);
  bool has_queued();
  enum class Sent { All, Blocked, Failed };  // Blocked means that the rest follows once the socket is writable again.
  virtual Sent send_front(std::span<const uint8_t> message) = 0;
  void flush();  // Sends what is queued, as far as the socket takes it. Closes the socket at the close marker.

  const usys_smartptr<usys_reactor> reactor_;

 private:
  platform::Mutex queue_lock_;
  // An entry without a message is the close marker.
  std::deque<std::optional<std::vector<uint8_t>>> queue_ GUARDED_BY(queue_lock_);
};

// A socket for datagrams.
class usys_transceiver_udp : public usys_transceiver {
 public:
  using usys_transceiver::usys_transceiver;
  bool open(uint32_t local_address);  // binds the socket to any port of this address, where 0 stands for any address
  bool connect(uint32_t address, uint16_t port);  // datagrams from other senders no longer arrive after this call
  bool want_read() override { return is_open(); }
  bool want_write() override { return is_open() && has_queued(); }
  void handle_read() override;
  void handle_write() override { flush(); }

 protected:
  virtual void handle_input(std::span<const uint8_t> datagram, uint32_t source) = 0;
  // Is asked after an error, unless the socket was only full. The socket stays open if this returns true, and is closed
  // otherwise.
  virtual bool survives_error() { return false; }
  Sent send_front(std::span<const uint8_t> message) override;
  uint32_t send_address_ = 0;  // used for sockets that are not connected
  uint16_t send_port_ = 0;
};

// A TCP connection. The bytes that arrive are cut into frames.
class usys_transceiver_tcp : public usys_transceiver {
 public:
  using usys_transceiver::usys_transceiver;
  // Returns at once. Either on_connected() follows, or on_closed() when it fails, maybe during this call.
  void connect(uint32_t address, uint16_t port);
  bool want_read() override { return is_open() && connected_; }
  bool want_write() override { return is_open() && (!connected_ || has_queued()); }
  void handle_read() override;
  void handle_write() override;

 protected:
  static constexpr int64_t kFrameLimit = 8 << 20;
  virtual void on_connected() = 0;
  // Returns the length of the frame that begins here, or 0 if more bytes are needed to tell. After a negative result,
  // which means that this is not a frame, the connection is closed.
  virtual int64_t frame_length(std::span<const uint8_t> received) = 0;
  virtual bool handle_input(std::span<const uint8_t> frame) = 0;  // returns false to close the connection
  Sent send_front(std::span<const uint8_t> message) override;

 private:
  bool connected_ = false;
  size_t sent_ = 0;                // number of bytes of the front message that are sent already
  std::vector<uint8_t> received_;  // holds received bytes in its first filled_ bytes
  size_t filled_ = 0;
};

}  // namespace quorlan
