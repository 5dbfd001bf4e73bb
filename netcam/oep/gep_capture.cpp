#include "netcam/oep/gep_capture.h"

#include <atomic>

#include "netcam/oep/gep_message.h"
#include "netcam/usys/usys_log.h"
#include "netcam/usys/usys_net.h"
#include "netcam/usys/usys_transceiver.h"

namespace quorlan {
namespace {
constexpr uint16_t kStillPort = 555;
constexpr uint32_t kPatience = 30000;  // milliseconds after which an unanswered request fails
}  // namespace

// A connection to a camera for a single request.
class cap_transceiver : public usys_transceiver_tcp {
 public:
  cap_transceiver(usys_smartptr<usys_reactor> reactor, usys_smartptr<still_captures> owner,
                  QUORLAN_CAPTURE_CALLBACK done, void* ctx)
      : usys_transceiver_tcp(std::move(reactor)), owner_(std::move(owner)), done_(done), ctx_(ctx) {}
  ~cap_transceiver() override { finish(-1); }

  void start(const std::string& address) {
    owner_->open_.push_back(this);
    if (const auto peer = usys_parse_ipv4(address)) {
      connect(*peer, kStillPort);
    } else {
      on_closed();
    }
  }

 protected:
  void on_connected() override {
    static std::atomic<uint32_t> sessions = 0;
    send_datablock(pack_capture_request(kSequence, ++sessions));
    timer_ = reactor_->schedule_timer(kPatience, false, [self = usys_smartptr(this)] { self->close(); });
  }

  int64_t frame_length(std::span<const uint8_t> received) override { return gep_frame_length(received); }

  bool handle_input(std::span<const uint8_t> frame) override {
    const auto header = unpack_gep_header(frame);
    if (!header) return false;
    // Ignores the answer to another request.
    if (header->id != kCaptureResponse || header->sequence != kSequence) return true;
    const auto response = unpack_capture_response(frame);
    if (!response) {
      USYS_LOG("gep_prot_servant::proc_request_tpl unpack msg %d failed", header->id);
      return false;
    }
    if (response->has_image) {
      BitmapInfoHeader info;
      info.biWidth = static_cast<int32_t>(response->width);
      info.biHeight = static_cast<int32_t>(response->height);
      info.biCompression = response->fourcc;
      info.biSizeImage = static_cast<uint32_t>(response->data.size());
      finish(response->result, response->data, &info);
    } else {
      finish(response->result);
    }
    return false;
  }

  void on_closed() override {
    reactor_->cancel_timer(timer_);
    const usys_smartptr keep(this);
    std::erase(owner_->open_, keep);
    finish(-1);
  }

 private:
  static constexpr uint32_t kSequence = 1;

  void finish(int result, std::span<const uint8_t> data = {}, const BitmapInfoHeader* info = nullptr) {
    if (const auto done = std::exchange(done_, nullptr))
      done(result, info ? data.data() : nullptr, data.size(), info, ctx_);
  }

  const usys_smartptr<still_captures> owner_;
  QUORLAN_CAPTURE_CALLBACK done_;  // the function that gets the result; null once it has been called
  void* const ctx_;
  usys_timer_ref timer_;
};

still_captures::still_captures() = default;
still_captures::~still_captures() = default;

void still_captures::capture(usys_smartptr<usys_reactor> reactor, const std::string& address,
                             QUORLAN_CAPTURE_CALLBACK done, void* ctx) {
  const auto connection = make_counted<cap_transceiver>(reactor, this, done, ctx);
  reactor->post_task([connection, address] { connection->start(address); });
}

void still_captures::stop(const usys_smartptr<usys_reactor>& reactor) {
  reactor->post_task([self = usys_smartptr(this)] {
    for (const auto& connection : std::vector(self->open_)) connection->close();
  });
}

}  // namespace quorlan
