// netcam-sim [COUNT [WIDTH HEIGHT]] runs simulated network cameras on loopback until the program is ended. There are
// five kinds of cameras, which are used in turn. All of them show the scene that sim::Setting chooses.
extern "C" {
#include <libavutil/log.h>
}
#include <csignal>
#include <cstdio>
#include <exception>

#include "netcam/include/iquorlan.h"
#include "netcam/sim/sim_camera.h"
#include "platform/text.h"

namespace {

struct Kind {
  const char* name;
  uint32_t flags;
};
constexpr Kind kKinds[] = {
    {"Network, gains", QUORLAN_FLAG_WBGAIN},
    {"Network, temperature", 0},
    {"Network, auto temperature", QUORLAN_FLAG_CHECK},
    {"Network, auto gains", QUORLAN_FLAG_CHECK | QUORLAN_FLAG_WBGAIN},
    {"Network, UVC", QUORLAN_FLAG_UVC},
};

}  // namespace

int main(int argc, char** argv) {
  const auto number = [&](int place, int64_t usual, int64_t most) {
    const auto given = argc > place ? platform::parse_integer(argv[place]) : std::optional(usual);
    return given && *given >= 1 && *given <= most ? static_cast<int>(*given) : 0;
  };
  const int count = number(1, 1, 200), width = number(2, 640, 7680), height = number(3, 480, 4320);
  if (!count || !width || !height) {
    fprintf(stderr, "netcam-sim [COUNT [WIDTH HEIGHT]]\n");
    return 2;
  }
  av_log_set_level(AV_LOG_ERROR);
  sigset_t ends;
  sigemptyset(&ends);
  for (const int signal : {SIGINT, SIGTERM}) sigaddset(&ends, signal);
  pthread_sigmask(SIG_BLOCK, &ends, nullptr);
  try {
    std::vector<std::unique_ptr<netsim::Camera>> cameras;
    for (int n = 1; n <= count; ++n) {
      netsim::CameraOptions options;
      const Kind& kind = kKinds[static_cast<size_t>(n - 1) % std::size(kKinds)];
      options.texts[0] = kind.name;
      options.flags = QUORLAN_FLAG_STILL | kind.flags;
      options.ranges[QUORLAN_PARA_AWB].def = (kind.flags & (QUORLAN_FLAG_CHECK | QUORLAN_FLAG_UVC)) != 0;
      options.scene = sim::Setting::of_environment();
      options.video = {{static_cast<uint16_t>(width), static_cast<uint16_t>(height)}};
      cameras.push_back(std::make_unique<netsim::Camera>(n, options));
      printf("%s  %s  %s%s\n", cameras.back()->serial().c_str(), cameras.back()->rtsp_url().c_str(),
             cameras.back()->http_url().c_str(), cameras.back()->has_still_port() ? "" : "  (no still images)");
    }
    fflush(stdout);
    int signal = 0;
    sigwait(&ends, &signal);
  } catch (const std::exception& error) {
    fprintf(stderr, "netcam-sim: %s\n", error.what());
    return 1;
  }
}
