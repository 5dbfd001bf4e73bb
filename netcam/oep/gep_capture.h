// Requests still images from cameras. Each request has its own connection and calls its callback exactly once, whatever
// happens.
#pragma once
#include <string>
#include <vector>

#include "netcam/include/iquorlan.h"
#include "netcam/usys/usys_reactor.h"

namespace quorlan {

class cap_transceiver;

// A stream's requests for still images that have no answer yet.
class still_captures : public usys_smartptr_mtbase {
 public:
  still_captures();
  ~still_captures() override;
  // Any thread may call capture() and stop(). `address` is the camera's, such as "192.168.1.20". `done` is called on
  // the reactor's thread. But if the reactor ends before the request has begun, capture() itself may call `done`.
  // stop() doesn't wait for the callbacks, so `done` may still be called after stop() has returned.
  void capture(usys_smartptr<usys_reactor> reactor, const std::string& address, QUORLAN_CAPTURE_CALLBACK done,
               void* ctx);
  // Cancels all requests that still wait for an answer. Their callbacks get the result -1.
  void stop(const usys_smartptr<usys_reactor>& reactor);

 private:
  friend class cap_transceiver;
  // Connections of the waiting requests; used only on the reactor's thread.
  std::vector<usys_smartptr<cap_transceiver>> open_;
};

}  // namespace quorlan
