// The simulated camera's video: a clip of 50 numbered frames, which is repeated without end for every client. A camera
// that shows a scene has no such clip: it encodes each frame anew, as a key frame.
#pragma once
#include <atomic>
#include <cstdint>
#include <memory>
#include <vector>

#include "netcam/sim/sim_camera.h"
#include "platform/mutex.h"

namespace netsim {

constexpr uint16_t kRtspPort = 8554, kHttpPort = 8080;

struct Clip {
  struct Frame {
    bool key;
    std::vector<std::vector<uint8_t>> units;  // the frame's NAL units without start codes, or a single JPEG picture
    int shown_later = 0;                      // by how many frames the frame is shown later than it is sent
  };
  std::vector<Frame> frames;
  std::vector<std::vector<uint8_t>> sets;  // the parameter sets of the video
};

class Video {
 public:
  Video(Camera& camera, const CameraOptions& options, Services& services);
  ~Video();
  void set_size(int width, int height);
  std::shared_ptr<const Clip> clip(bool jpeg);  // returns the clip, and encodes it first if there is none yet

  Camera& camera;
  const CameraOptions& options;
  Services& services;
  std::atomic<int> clients = 0;

 private:
  void serve(int socket, void (*client)(Video&, int connection));

  int rtsp_ = -1, http_ = -1;
  platform::Mutex lock_;
  int width_ GUARDED_BY(lock_), height_ GUARDED_BY(lock_);
  // For a camera that shows a scene: the time in ms when its present frame was taken.
  uint64_t taken_ GUARDED_BY(lock_) = 0;
  std::shared_ptr<const Clip> h264_ GUARDED_BY(lock_), jpeg_ GUARDED_BY(lock_);
};

}  // namespace netsim
