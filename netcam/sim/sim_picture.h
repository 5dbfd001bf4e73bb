// The picture of a simulated network camera, which changes with the camera's parameters.
#pragma once
#include <cstdint>
#include <vector>

#include "camera/sim/video_camera.h"
#include "netcam/sim/sim_camera.h"
#include "platform/mutex.h"

namespace netsim {

class LivePicture {
 public:
  LivePicture(Camera& camera, const CameraOptions& options);
  // Returns rows from the top, with blue, green and red. The automatic modes take a step, and the camera's peers are
  // informed. May be called from any thread.
  std::vector<uint8_t> take(int width, int height);
  int64_t bits_per_second() const;                    // for video in which every frame is a key frame
  std::vector<uint8_t> still(int width, int height);  // returns a JPEG

 private:
  sim::Controls controls() const;
  void follow(const sim::Advice&);
  void choose(int id, double value);

  Camera& camera_;
  const CameraOptions& options_;
  platform::Mutex lock_;
  sim::VideoCamera sensor_ GUARDED_BY(lock_);
};

}  // namespace netsim
