// An open simulated camera that remembers its events, for tests that call the exported functions.
#pragma once
#include <chrono>
#include <condition_variable>
#include <functional>
#include <map>
#include <mutex>
#include <string>
#include <vector>

#include "camlib/include/izentrix.h"
#include "camlib/sim/sim_camera.h"

template <class Face>
Face* face_of(HZentrix camera, const Guid& id) {
  void* out = nullptr;
  camera->QueryInterface(id, &out);
  return static_cast<Face*>(out);
}

struct OpenCameraForTest {
  // `prefix` is the character before the id in the call of Zentrix_Open. With "@" settings aren't kept, and white
  // balance is set by gains.
  explicit OpenCameraForTest(std::u16string_view model, const char16_t* prefix = u"@") : sim(sim_plug(model)) {
    reopen(prefix);
  }
  ~OpenCameraForTest() {
    Zentrix_Close(camera);
    sim_remove_all();
  }
  void reopen(const char16_t* prefix) {
    Zentrix_Close(camera);
    camera = Zentrix_Open((prefix + sim->id()).c_str());
  }

  HRESULT pull_mode() { return Zentrix_StartPullModeWithCallback(camera, on_event, this); }
  static void on_event(uint32_t event, void* ctx) {
    auto* self = static_cast<OpenCameraForTest*>(ctx);
    if (self->hook) self->hook(event);
    std::lock_guard guard(self->lock);
    self->events[event]++;
    self->changed.notify_all();
  }
  int count(uint32_t event) {
    std::lock_guard guard(lock);
    return events[event];
  }
  // Waits until this many more events have come since the last call. The time limit is long, since the machine may be
  // busy.
  bool wait(uint32_t event, int more = 1) {
    std::unique_lock guard(lock);
    const int wanted = seen[event] + more;
    const bool came = changed.wait_for(guard, std::chrono::seconds(60), [&] { return events[event] >= wanted; });
    seen[event] = events[event];
    return came;
  }
  // Returns the next live image, or an empty vector if none comes.
  std::vector<uint8_t> pull(int bits, int* width, int* height) {
    for (int tries = 0; tries < 1000; tries++) {
      if (succeeded(Zentrix_PullImage(camera, nullptr, bits, width, height))) {
        std::vector<uint8_t> image(size_t(*width) * size_t(bits / 8) * size_t(*height));
        if (succeeded(Zentrix_PullImage(camera, image.data(), bits, width, height))) return image;
      }
      wait(ZENTRIX_EVENT_IMAGE);
    }
    return {};
  }

  std::shared_ptr<SimCamera> sim;
  HZentrix camera = nullptr;
  std::function<void(uint32_t)> hook;
  std::mutex lock;
  std::condition_variable changed;
  std::map<uint32_t, int> events, seen;
};
