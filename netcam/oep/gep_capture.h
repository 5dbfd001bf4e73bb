// Still images: one connection for each, one answer to its callback, whatever happens.
#pragma once
#include <string>
#include <vector>

#include "netcam/include/iquorlan.h"
#include "netcam/usys/usys_reactor.h"

namespace quorlan {

class cap_transceiver;

// The still images of one stream that are under way.
class still_captures : public usys_smartptr_mtbase {
 public:
  still_captures();
  ~still_captures() override;
  // Any thread, both. address: the camera's, dotted. done runs on the reactor's thread, exactly once; only when the
  // library stops at this moment it may run on another. It can come after stop() has returned.
  void capture(usys_smartptr<usys_reactor> reactor, const std::string& address, QUORLAN_CAPTURE_CALLBACK done,
               void* ctx);
  void stop(const usys_smartptr<usys_reactor>& reactor);  // those under way get -1 at once

 private:
  friend class cap_transceiver;
  std::vector<usys_smartptr<cap_transceiver>> open_;  // on the reactor's thread
};

}  // namespace quorlan
