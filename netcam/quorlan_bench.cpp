// Measures the cost of delivering a decoded frame, compared with the cost of decoding it. The cost of delivery is the
// processor time from the moment when the library asks for the caller's buffer to the call with the finished image.
// Then compares the library's own RTSP stack with the media library's client, both with a simulated camera.
#include <sys/prctl.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <atomic>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <ctime>
#include <filesystem>
#include <vector>

#include "netcam/core/testing_video.h"
#include "netcam/include/iquorlan.h"
#include "netcam/sim/sim_camera.h"
#include "platform/clock.h"
#include "platform/event.h"
#include "platform/text.h"

// Counts the memory allocations on the threads of the library's own RTSP stack. The buffer that the media library
// allocates for each frame isn't counted.
static std::atomic<int> g_allocations = 0;
void* operator new(size_t size) {
  char thread[16] = "";
  prctl(PR_GET_NAME, thread);
  g_allocations += strcmp(thread, "quorlan n2f") == 0;
  return malloc(size);
}

namespace {

constexpr int64_t kBitRate = 8'000'000;  // bits per second that are usual for a camera with pictures of this size
constexpr int kWidth = 1920, kHeight = 1080, kFrames = 150, kRounds = 5;

double processor_time(clockid_t whose) {
  timespec t;
  clock_gettime(whose, &t);
  return static_cast<double>(t.tv_sec) + static_cast<double>(t.tv_nsec) * 1e-9;
}

// Returns a moving texture with some noise, similar to a camera's picture.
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

// Returns the seconds that it takes to decode a frame.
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

// The measurements of one stream, on the side of the camera and on the side of the caller.
struct Live {
  static constexpr int kClip = 50, kSettled = 30, kMeasured = 150;
  std::array<std::atomic<uint64_t>, kClip> sent{};  // microseconds at which the last packet of each frame was sent
  std::atomic<int> frames_sent = 0;
  std::atomic<double> sender_time = 0;
  int frames = 0, allocations = 0;
  std::vector<double> delays;  // seconds from a frame's last packet to its image
  double time = 0;             // processor time of the process in seconds, without the thread of the simulated camera
  platform::Event done{true};

  void on_sent() {
    sent[frames_sent++ % kClip] = platform::tick_us();
    sender_time = processor_time(CLOCK_THREAD_CPUTIME_ID);
  }
  void on_image(const void* image) {
    const uint64_t now = platform::tick_us();
    if (!image) return done.set();
    if (++frames < kSettled || frames > kSettled + kMeasured) return;
    const int number = quorlan::testing::picture_number(static_cast<const uint8_t*>(image), kWidth, kHeight);
    delays.push_back(static_cast<double>(now - sent[number % kClip]) * 1e-6);
    if (frames != kSettled && frames != kSettled + kMeasured) return;
    time = processor_time(CLOCK_PROCESS_CPUTIME_ID) - sender_time - time;
    allocations = g_allocations - allocations;
    if (frames != kSettled) done.set();
  }
};

std::vector<uint8_t> paint_numbered(int width, int height, int number) {
  std::vector<uint8_t> bgr = paint(width, height, number);
  const ptrdiff_t band = ptrdiff_t{height / 2 - 8} * width * 3;
  std::copy_n(quorlan::testing::numbered_picture(width, height, number).begin() + band, 16 * width * 3,
              bgr.begin() + band);
  return bgr;
}

void compare_clients() {
  std::array<Live, 3> runs;  // the first run isn't measured, since the camera encodes its clip then
  std::atomic<Live*> run = nullptr;
  netsim::CameraOptions options;
  options.video = {{kWidth, kHeight}};
  options.rtp.adjust_clip = [](quorlan::testing::VideoSpec& spec) {
    spec.preset = "veryfast";
    spec.key_every = 25;
    spec.bit_rate = kBitRate;
    spec.paint = paint_numbered;
  };
  options.rtp.before_last_packet = [&] { run.load()->on_sent(); };
  const netsim::Camera camera(1, options);
  Quorlan_PriFlag(QUORLAN_SWITCH_NETWORK | QUORLAN_SWITCH_OWN_STACK, 7);
  Quorlan_Init(nullptr, nullptr);
  Live &ffmpeg = runs[1], &own = runs[2];
  for (Live& each : runs) {
    run = &each;
    Quorlan_PriFlag(&each == &ffmpeg ? 0 : QUORLAN_SWITCH_OWN_STACK, QUORLAN_SWITCH_OWN_STACK);
    HQuorlan stream = nullptr;
    for (int i = 0; i < 100 && !(stream = Quorlan_Open(nullptr)); ++i) platform::pause_ms(100);
    const auto image = [](const void* data, const BitmapInfoHeader*, void* ctx) {
      static_cast<Live*>(ctx)->on_image(data);
    };
    quorlan::testing::must(Quorlan_StartPushMode(stream, image, nullptr, &each), "the camera");
    each.done.wait(120'000);
    Quorlan_Close(stream);
    while (camera.video_clients()) platform::pause_ms(10);
    quorlan::testing::must(std::ssize(each.delays) - Live::kMeasured, "too few pictures");
    std::ranges::sort(each.delays);
  }
  Quorlan_Fini();
  const auto delay = [](const Live& live) { return live.delays[live.delays.size() / 2]; };
  for (const Live* live : {&ffmpeg, &own}) {
    printf("%s: %.1f ms from the last packet to the caller, %.2f ms of the processor for a frame\n",
           live == &own ? "own stack" : "FFmpeg's client", delay(*live) * 1e3, live->time / Live::kMeasured * 1e3);
  }
  printf("own stack: %d allocations in %d frames of some 30 packets\n", own.allocations, Live::kMeasured);
  printf("ratio: quorlan own delay/ffmpeg = %.3f\n", delay(own) / delay(ffmpeg));
  printf("ratio: quorlan own time/ffmpeg = %.3f\n", own.time / ffmpeg.time);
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
  compare_clients();
}
