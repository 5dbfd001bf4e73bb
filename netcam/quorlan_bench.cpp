// What it costs to hand a decoded frame over, against decoding it: processor time from the moment the library asks for
// the caller's buffer to the call with the finished image.
#include <unistd.h>

#include <algorithm>
#include <cstdio>
#include <ctime>
#include <filesystem>

#include "netcam/core/test_video.h"
#include "netcam/include/iquorlan.h"
#include "platform/event.h"
#include "platform/text.h"

namespace {

constexpr int64_t kBitRate = 8'000'000;  // usual for a camera of this size
constexpr int kWidth = 1920, kHeight = 1080, kFrames = 150, kRounds = 5;

double processor_time(clockid_t whose) {
  timespec t;
  clock_gettime(whose, &t);
  return static_cast<double>(t.tv_sec) + static_cast<double>(t.tv_nsec) * 1e-9;
}

// Texture that moves, with some noise: about what a camera sees.
std::vector<uint8_t> paint(int width, int height, int number) {
  std::vector<uint8_t> bgr(static_cast<size_t>(width) * height * 3);
  uint32_t noise = static_cast<uint32_t>(number) + 1;
  uint8_t* p = bgr.data();
  for (int y = 0; y < height; ++y) {
    for (int x = 0; x < width; ++x, p += 3) {
      const int u = x + number * 3, v = y + number;
      noise = noise * 1664525 + 1013904223;
      const int texture = (u * u / 97 + v * v / 61) / 16 % 96 + static_cast<int>(noise >> 28);
      p[0] = static_cast<uint8_t>(texture + u / 24);
      p[1] = static_cast<uint8_t>(texture + 60);
      p[2] = static_cast<uint8_t>(texture + v / 16);
    }
  }
  return bgr;
}

// Seconds for a frame.
double decode_alone(const std::string& path) {
  AVFormatContext* file = nullptr;
  quorlan::testing::must(avformat_open_input(&file, path.c_str(), nullptr, nullptr), "opening");
  quorlan::testing::must(avformat_find_stream_info(file, nullptr), "reading");
  AVCodecContext* decoder = avcodec_alloc_context3(avcodec_find_decoder(file->streams[0]->codecpar->codec_id));
  avcodec_parameters_to_context(decoder, file->streams[0]->codecpar);
  avcodec_open2(decoder, nullptr, nullptr);
  AVPacket* packet = av_packet_alloc();
  AVFrame* frame = av_frame_alloc();
  const double start = processor_time(CLOCK_THREAD_CPUTIME_ID);
  for (bool more = true; more;) {
    more = av_read_frame(file, packet) >= 0;
    avcodec_send_packet(decoder, more ? packet : nullptr);
    while (avcodec_receive_frame(decoder, frame) >= 0) {
    }
    av_packet_unref(packet);
  }
  const double time = processor_time(CLOCK_THREAD_CPUTIME_ID) - start;
  av_frame_free(&frame);
  av_packet_free(&packet);
  avcodec_free_context(&decoder);
  avformat_close_input(&file);
  return time / kFrames;
}

struct Caller {
  std::vector<uint8_t> image = std::vector<uint8_t>(size_t{kWidth} * kHeight * 3);
  double asked = 0, time = 0;
  platform::Event ended{true};
};

double hand_over(const std::string& path, bool all_settings) {
  const HQuorlan stream = Quorlan_Open(platform::to_utf16('*' + path).c_str());
  quorlan::testing::must(stream ? 0 : -1, "playing");
  for (const int id : {QUORLAN_PARA_CHROME, QUORLAN_PARA_HFLIP, QUORLAN_PARA_NEGATIVE}) {
    Quorlan_put_Para(stream, id, all_settings);
  }
  Caller caller;
  stream->StartPushMode(
      [](const void* image, const BitmapInfoHeader*, void* ctx) {
        auto& self = *static_cast<Caller*>(ctx);
        if (image) {
          self.time += processor_time(CLOCK_THREAD_CPUTIME_ID) - self.asked;
        } else {
          self.ended.set();
        }
      },
      nullptr,
      [](void* ctx) -> void* {
        auto& self = *static_cast<Caller*>(ctx);
        self.asked = processor_time(CLOCK_THREAD_CPUTIME_ID);
        return self.image.data();
      },
      &caller);
  caller.ended.wait();
  Quorlan_Close(stream);
  return caller.time / kFrames;
}

template <class F>
double least(F&& f) {
  double best = f();
  for (int i = 1; i < kRounds; ++i) best = std::min(best, f());
  return best;
}

}  // namespace

int main() {
  Quorlan_PriFlag(0, 7);
  Quorlan_Init(nullptr, nullptr);
  const std::string path =
      std::filesystem::temp_directory_path() / ("quorlan_bench_" + std::to_string(getpid()) + ".mp4");
  quorlan::testing::VideoSpec spec;
  spec.width = kWidth;
  spec.height = kHeight;
  spec.frames = kFrames;
  spec.preset = "veryfast";
  spec.bit_rate = kBitRate;
  spec.paint = paint;
  quorlan::testing::write_video(path, spec);
  const double decode = least([&] { return decode_alone(path); });
  const double plain = least([&] { return hand_over(path, false); });
  const double full = least([&] { return hand_over(path, true); });
  std::filesystem::remove(path);
  Quorlan_Fini();
  printf("decoding %.2f ms a frame, handing it over %.2f ms, grey, mirrored and negative %.2f ms\n", decode * 1e3,
         plain * 1e3, full * 1e3);
  printf("ratio: quorlan deliver/decode = %.3f\n", plain / decode);
  printf("ratio: quorlan deliver with all settings/decode = %.3f\n", full / decode);
}
