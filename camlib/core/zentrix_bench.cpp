// What the library adds to the picture's pipeline, from the simulated wire to the image in the caller's buffer: at 2048
// x 1536, in plain copies of that image. Also how often it takes memory for a frame.
#include <algorithm>
#include <atomic>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <new>

#include "camlib/core/base_impl.h"
#include "camlib/core/testing.h"

namespace {

std::atomic<long> g_allocations{0};

constexpr int kWidth = 2048, kHeight = 1536, kFrames = 200, kWarmUp = 20;
constexpr size_t kBytes = size_t{kWidth} * kHeight * 3;

double now_ms() {
  return std::chrono::duration<double, std::milli>(std::chrono::steady_clock::now().time_since_epoch()).count();
}
// A quiet moment, but no lucky one.
double typical(std::vector<double> times) {
  std::ranges::sort(times);
  return times[times.size() / 10];
}
template <class F>
double time_of(F f) {
  std::vector<double> times(kFrames);
  for (double& t : times) {
    const double start = now_ms();
    f();
    t = now_ms() - start;
  }
  return typical(times);
}

// Pulls each image as soon as its event comes, on the thread that made it: nothing overlaps.
struct Puller {
  HZentrix camera;
  platform::BigBlock image = platform::big_block(kBytes);
  std::vector<double> times;  // done: it is full
  platform::Event done{true};
  long allocations = 0;

  static void on_event(uint32_t event, void* ctx) {
    auto* self = static_cast<Puller*>(ctx);
    if (event != ZENTRIX_EVENT_IMAGE) return;
    Zentrix_PullImage(self->camera, self->image.get(), 24, nullptr, nullptr);
    if (self->times.size() == self->times.capacity()) return self->done.set();
    if (self->times.size() == kWarmUp) self->allocations = -g_allocations;
    self->times.push_back(now_ms());
    if (self->times.size() == self->times.capacity()) self->allocations += g_allocations;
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
  p.times.reserve(kFrames);
  if (Zentrix_StartPullModeWithCallback(c.camera, Puller::on_event, &p) != S_OK) return 1;
  p.done.wait();
  std::vector<double> gaps;
  for (size_t i = 1; i < p.times.size(); i++) gaps.push_back(p.times[i] - p.times[i - 1]);
  const double whole = typical(gaps);

  // The same picture by the pipeline alone, and a copy of it
  const auto pipeline = static_cast<BaseImpl*>(c.camera)->helper().pipeline();
  Zentrix_Pause(c.camera, 1);
  const std::vector<uint8_t> raw = c.sim->picture(1);
  const platform::BigBlock picture = platform::big_block(kBytes);
  const auto make = [&] { isp_process_frame(pipeline.get(), {raw, {}}, {picture.get(), kBytes}); };
  const double alone = time_of(make), copy = time_of([&] { memcpy(p.image.get(), picture.get(), kBytes); });
  printf("wire to caller %.3f ms, pipeline %.3f ms, copy of the image %.3f ms\n", whole, alone, copy);
  printf("allocations for each frame: %.2f\n", 1.0 * static_cast<double>(p.allocations) / (kFrames - kWarmUp));
  printf("ratio: zentrix overhead/copy = %.3f\n", std::max(0.0, whole - alone) / copy);
}
