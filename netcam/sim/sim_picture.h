// The picture of a simulated network camera that follows its parameters.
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
  // Rows top-down, blue, green, red. The automatic modes take a step, and tell the camera's peers. Any thread.
  std::vector<uint8_t> take(int width, int height);
  int64_t bits_per_second() const;                    // of video whose frames are all key frames
  std::vector<uint8_t> still(int width, int height);  // JPEG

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
