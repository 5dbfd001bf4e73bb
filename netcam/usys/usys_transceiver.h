// The library's sockets for its own protocols. Each has a queue of outgoing messages, which any thread may fill.
// Everything else happens on the reactor's thread.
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
  // Queues a message. Any thread may call this function. Returns false if 256 messages are waiting already; then the
  // new one is dropped.
  bool send_datablock(std::vector<uint8_t> message);
  void close_when_sent();  // Closes the socket once all queued messages are sent. Any thread may call this function.
  bool is_open() const { return socket_ >= 0; }
  void close() override;  // drops all queued messages and closes the socket; if it was open, on_closed() is called

 protected:
  virtual void on_closed() {}
  bool open_socket(int type);
  bool has_queued();
  // Blocked: the socket can take the rest only when it becomes writable again.
  enum class Sent { All, Blocked, Failed };
  virtual Sent send_front(std::span<const uint8_t> message) = 0;
  // Sends queued messages as long as the socket takes them. Closes the socket if close_when_sent() was called and
  // everything is sent.
  void flush();

  const usys_smartptr<usys_reactor> reactor_;

 private:
  platform::Mutex queue_lock_;
  // The outgoing messages. An entry without a message means that the socket must close.
  std::deque<std::optional<std::vector<uint8_t>>> queue_ GUARDED_BY(queue_lock_);
};

// A socket for datagrams.
class usys_transceiver_udp : public usys_transceiver {
 public:
  using usys_transceiver::usys_transceiver;
  bool open(uint32_t local_address);  // binds the socket to a free port of this address; 0 stands for any address
  bool connect(uint32_t address, uint16_t port);  // sets the only peer: datagrams from all others no longer arrive
  bool want_read() override { return is_open(); }
  bool want_write() override { return is_open() && has_queued(); }
  void handle_read() override;
  void handle_write() override { flush(); }

 protected:
  virtual void handle_input(std::span<const uint8_t> datagram, uint32_t source) = 0;
  // Called after an error, but not if the socket merely can't take more data now. The socket stays open if this
  // function returns true, and is closed otherwise.
  virtual bool survives_error() { return false; }
  Sent send_front(std::span<const uint8_t> message) override;
  uint32_t send_address_ = 0;  // receiver of the datagrams, if the socket isn't connected
  uint16_t send_port_ = 0;
};

// A TCP connection. The received bytes are divided into messages, here called frames: frame_length() tells where a
// frame ends, and handle_input() gets each whole frame.
class usys_transceiver_tcp : public usys_transceiver {
 public:
  using usys_transceiver::usys_transceiver;
  // Begins to connect and returns at once. Afterwards on_connected() is called, or on_closed() if connecting fails.
  // on_closed() may already come during this call.
  void connect(uint32_t address, uint16_t port);
  bool want_read() override { return is_open() && connected_; }
  bool want_write() override { return is_open() && (!connected_ || has_queued()); }
  void handle_read() override;
  void handle_write() override;

 protected:
  static constexpr int64_t kFrameLimit = 8 << 20;
  virtual void on_connected() = 0;
  // Returns the length of the frame at the beginning of `received`, or 0 if more bytes are needed to know the length.
  // If the result is negative, the bytes are no frame, and the connection is closed.
  virtual int64_t frame_length(std::span<const uint8_t> received) = 0;
  // Handles a frame; returns false to close the connection.
  virtual bool handle_input(std::span<const uint8_t> frame) = 0;
  Sent send_front(std::span<const uint8_t> message) override;

 private:
  bool connected_ = false;
  size_t sent_ = 0;                // number of bytes that were already sent of the first message in the queue
  std::vector<uint8_t> received_;  // the received bytes: the first filled_ bytes of this block
  size_t filled_ = 0;
};

}  // namespace quorlan
