// The picture of a simulated network camera that shows a scene. The picture changes with the camera's parameters.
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
  // Returns the present picture, with rows from the top and the colours in the order blue, green, red. At each call,
  // the automatic modes adjust the camera's parameters by a step, and the library is told of each change. Any thread
  // may call this function.
  std::vector<uint8_t> take(int width, int height);
  int64_t bits_per_second() const;  // returns the bit rate for video in which every frame is a key frame
  std::vector<uint8_t> still(int width, int height);  // returns the present picture as JPEG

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
