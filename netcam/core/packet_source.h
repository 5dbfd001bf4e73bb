// The source of a stream's packets. It passes them to its StreamDecoder, on threads of its own.
#pragma once
#include <atomic>

#include "netcam/usys/usys_smartptr.h"

namespace quorlan {

// Switches of Quorlan_PriFlag that are read whenever a stream is opened.
struct StreamSwitches {
  std::atomic<bool> rtsp_over_tcp = false, own_stack = false;
};
extern StreamSwitches g_stream_switches;

class PacketSource : public virtual usys_smartptr_mtbase {
 public:
  virtual bool start() = 0;
  virtual void stop() = 0;  // after this function has returned, no packet comes and no thread of the source is running

  // The functions below work with positions in a video file, in milliseconds. For other sources seek() does nothing,
  // and the duration and the position are 0.
  virtual bool seek(int) { return true; }  // returns false if the file has no times by which to seek
  virtual int duration() const { return 0; }
  virtual int position() const { return 0; }
};

}  // namespace quorlan
