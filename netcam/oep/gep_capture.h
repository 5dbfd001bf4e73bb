// Requests still images. Each request has its own connection and calls its callback exactly once, whatever happens.
#pragma once
#include <string>
#include <vector>

#include "netcam/include/iquorlan.h"
#include "netcam/usys/usys_reactor.h"

namespace quorlan {

class cap_transceiver;

// The requests for still images of one stream that wait for an answer.
class still_captures : public usys_smartptr_mtbase {
 public:
  still_captures();
  ~still_captures() override;
  // Both functions may be called from any thread. `address` is the camera's, such as "192.168.1.20". `done` is called
  // on the reactor's thread, or on another one if the library stops at this moment. It may be called after stop() has
  // returned.
  void capture(usys_smartptr<usys_reactor> reactor, const std::string& address, QUORLAN_CAPTURE_CALLBACK done,
               void* ctx);
  void stop(const usys_smartptr<usys_reactor>& reactor);  // waiting requests get -1 at once

 private:
  friend class cap_transceiver;
  std::vector<usys_smartptr<cap_transceiver>> open_;  // used only on the reactor's thread
};

}  // namespace quorlan
