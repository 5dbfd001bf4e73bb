// Measures live pictures of a network camera under ordinary trouble: a network that loses packets, a caller that is too
// slow, a stream that begins between two key frames. There are three simulated cameras. One sends a key frame every ten
// seconds, and another plays the same video four times as fast. The network of the third breaks for more than a second.
#include <algorithm>
#include <cstdio>
#include <future>
#include <map>
#include <vector>

#include "netcam/core/testing_video.h"
#include "netcam/include/iquorlan.h"
#include "netcam/sim/sim_camera.h"
#include "platform/clock.h"
#include "platform/text.h"

namespace {

constexpr int kClip = 250;

// Returns the numbered picture, whose upper half shows noise that moves, so that each frame takes several packets.
std::vector<uint8_t> paint(int width, int height, int number) {
  std::vector<uint8_t> bgr = quorlan::testing::numbered_picture(width, height, number);
  uint32_t noise = static_cast<uint32_t>(number);
  for (int i = 0; i < width * (height / 2 - 16) * 3; ++i) {
    noise = noise * 1664525 + 1013904223;
    bgr[static_cast<size_t>(i)] = static_cast<uint8_t>(100 + (noise >> 27));
  }
  return bgr;
}

struct Picture {
  int number;
  uint64_t sum, time;  // `sum` is a checksum of the picture's bytes, and `time` is in microseconds
};

struct Run {
  std::vector<Picture> pictures;
  uint32_t pause = 0;  // milliseconds for which on_image() keeps each picture
};

void on_image(const void* data, const BitmapInfoHeader* header, void* ctx) {
  if (!data) return;
  auto& run = *static_cast<Run*>(ctx);
  const auto* bytes = static_cast<const uint8_t*>(data);
  uint64_t sum = 0;
  for (uint32_t i = 0; i < header->biSizeImage; ++i) sum = sum * 31 + bytes[i];
  run.pictures.push_back(
      {quorlan::testing::picture_number(bytes, header->biWidth, header->biHeight), sum, platform::tick_us()});
  if (run.pause) platform::pause_ms(run.pause);
}

HQuorlan open(const netsim::Camera& camera) {
  return Quorlan_Open(platform::to_utf16(camera.rtsp_url()).c_str());
}

std::vector<Picture> play(const netsim::Camera& camera, uint32_t milliseconds, uint32_t pause = 0) {
  Run run{.pause = pause};
  const HQuorlan stream = open(camera);
  quorlan::testing::must(stream ? 0 : -1, "the camera");
  Quorlan_StartPushMode(stream, on_image, nullptr, &run);
  platform::pause_ms(milliseconds);
  Quorlan_Close(stream);
  return run.pictures;
}

}  // namespace

int main() {
  av_log_set_level(AV_LOG_FATAL);
  Quorlan_PriFlag(0, 7);
  Quorlan_Init(nullptr, nullptr);
  netsim::CameraOptions options;
  options.video = {{640, 480}};
  options.parameter_sets_in_sdp = false;
  options.rtp.adjust_clip = [](quorlan::testing::VideoSpec& spec) {
    spec.frames = spec.key_every = kClip;
    spec.bit_rate = 2'000'000;
    spec.paint = paint;
  };
  netsim::Camera usual(1, options);
  options.rtp.speed = 4;
  netsim::Camera fast(2, options);
  options.rtp.speed = 1;
  options.rtp.before_last_packet = [sent = 0]() mutable {
    if (++sent == 25) platform::pause_ms(1200);
  };
  netsim::Camera wireless(3, options);
  usual.prepare_video();
  fast.prepare_video();
  wireless.prepare_video();

  auto standstill = std::async(std::launch::async, [&] {
    uint64_t longest = 0, last = 0;
    for (const Picture& picture : play(usual, 8000, 60)) {
      if (last) longest = std::max(longest, picture.time - last);
      last = picture.time;
    }
    return std::max(longest, platform::tick_us() - last);
  });
  auto after_break = std::async(std::launch::async, [&] { return play(wireless, 5000, 16); });

  std::map<int, uint64_t> sent;
  for (const Picture& picture : play(fast, 2300)) sent.emplace(picture.number, picture.sum);
  fast.udp_loss = 500;
  const std::vector<Picture> lossy = play(fast, 2300);
  const auto whole = std::ranges::count_if(lossy, [&](const Picture& p) { return sent[p.number] == p.sum; });
  printf("ratio: stream lost packets damaged/all = %.3f\n", 1 - 1.0 * whole / std::max<double>(lossy.size(), 1));
  fast.udp_loss = 0;

  int refused = 0;
  constexpr int kBegins[] = {50, 100};
  for (const int first : kBegins) {
    fast.first_frame = first;
    const HQuorlan stream = open(fast);
    refused += stream == nullptr;
    Quorlan_Close(stream);
  }
  printf("ratio: stream between key frames refused/all = %.3f\n", 1.0 * refused / std::ssize(kBegins));

  printf("ratio: stream slow caller standstill/1 s = %.3f\n", static_cast<double>(standstill.get()) * 1e-6);

  const std::vector<Picture> came = after_break.get();
  const double all = came.empty() ? 1 : came.back().number - came.front().number + 1;
  printf("ratio: stream after a break left out/all = %.3f\n", 1 - static_cast<double>(came.size()) / all);
  Quorlan_Fini();
}
