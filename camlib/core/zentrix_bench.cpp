// Measures how much time the library needs beyond that of the picture's pipeline, for an image of 2048 x 1536 pixels on
// its way from the simulated wire to the caller's buffer. The result is a multiple of the time for a plain copy of the
// image. Also counts how often the library allocates memory for a frame.
//
// Library, pipeline and copy are measured in turn, in many short runs. The best run of each counts, so that each gets a
// quiet moment of the machine.
#include <algorithm>
#include <atomic>
#include <chrono>
#include <climits>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <new>

#include "camlib/core/base_impl.h"
#include "camlib/core/testing_core.h"

namespace {

std::atomic<long> g_allocations{0};

constexpr int kWidth = 2048, kHeight = 1536, kRuns = 200, kFrames = 6, kWarmUp = 3;
constexpr size_t kBytes = size_t{kWidth} * kHeight * 3;

double now_ms() {
  return std::chrono::duration<double, std::milli>(std::chrono::steady_clock::now().time_since_epoch()).count();
}
// Pulls each image as soon as its event comes, on the thread that made the image, so that nothing overlaps.
struct Puller {
  HZentrix camera;
  platform::BigBlock image = platform::big_block(kBytes);
  platform::Event done{false};
  std::atomic<int> frames{INT_MAX};  // number of frames that have come in this run, or INT_MAX between two runs
  double start = 0, end = 0;
  long allocations = 0;

  static void on_event(uint32_t event, void* ctx) {
    auto* self = static_cast<Puller*>(ctx);
    if (event != ZENTRIX_EVENT_IMAGE) return;
    Zentrix_PullImage(self->camera, self->image.get(), 24, nullptr, nullptr);
    if (self->frames > kWarmUp + kFrames) return;
    const int frame = ++self->frames;
    if (frame == kWarmUp) {
      self->allocations -= g_allocations;
      self->start = now_ms();
    } else if (frame == kWarmUp + kFrames) {
      self->end = now_ms();
      self->allocations += g_allocations;
      self->frames = INT_MAX;
      self->done.set();
    }
  }
  double run() {
    frames = 0;
    Zentrix_Pause(camera, 0);
    done.wait();
    Zentrix_Pause(camera, 1);
    return (end - start) / kFrames;
  }
};

}  // namespace

void* operator new(size_t bytes) {
  g_allocations++;
  if (void* p = malloc(bytes)) return p;
  throw std::bad_alloc();
}
void operator delete(void* p) noexcept {
  free(p);
}
void operator delete(void* p, size_t) noexcept {
  free(p);
}

int main() {
  OpenCameraForTest c(u"Usb2CmosF3M1");
  Zentrix_put_eSize(c.camera, 0);
  Zentrix_put_AutoExpoEnable(c.camera, 0);
  Puller p{c.camera};
  if (c.camera->Start({.event = Puller::on_event, .event_ctx = &p, .paused = true}) != S_OK) return 1;

  const auto pipeline = static_cast<BaseImpl*>(c.camera)->helper().pipeline();
  const std::vector<uint8_t> raw = c.sim->picture(1);
  const platform::BigBlock picture = platform::big_block(kBytes);

  double whole = INFINITY, alone = INFINITY, copy = INFINITY;
  for (int run = 0; run < kRuns; run++) {
    whole = std::min(whole, p.run());
    // The time that the pipeline alone takes to make the same picture, and the time of a plain copy of this picture.
    double rendered = 0, copied = 0;
    for (int frame = 0; frame < kWarmUp + kFrames; frame++) {
      if (frame == kWarmUp) rendered = copied = 0;
      const double start = now_ms();
      isp_process_frame(pipeline.get(), {raw, {}}, {picture.get(), kBytes});
      const double middle = now_ms();
      memcpy(p.image.get(), picture.get(), kBytes);
      rendered += middle - start;
      copied += now_ms() - middle;
    }
    alone = std::min(alone, rendered / kFrames);
    copy = std::min(copy, copied / kFrames);
  }
  printf("wire to caller %.3f ms, pipeline %.3f ms, copy of the image %.3f ms\n", whole, alone, copy);
  printf("allocations for each frame: %.2f\n", 1.0 * static_cast<double>(p.allocations) / (kFrames * kRuns));
  printf("ratio: zentrix overhead/copy = %.3f\n", std::max(0.0, whole - alone) / copy);
}
