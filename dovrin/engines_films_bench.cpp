// Measures how well recorded films keep the times of their pictures when automatic exposure changes the camera's frame
// rate, and when the network breaks. Prints the share of pictures that are shown more than a tenth of a second too
// early or too late, and which films had to be copied to correct their times.
extern "C" {
#include <libavformat/avformat.h>
}
#include <unistd.h>

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <filesystem>
#include <functional>
#include <vector>

#include "dovrin/media.h"

namespace {

constexpr double kSeconds = 120, kWrong = 0.1;
const std::string kPath = std::filesystem::temp_directory_path() / ("films" + std::to_string(getpid()) + ".avi");

struct Series {
  const char* name;
  // Returns the camera's frame rate at a time in seconds, divided by its usual frame rate, or 0 while it takes no
  // pictures.
  std::function<double(double)> pace;
  bool breaks = false;  // whether no picture comes for two of every 20 seconds
};

std::vector<double> taken_at(const Series& series, double rate) {
  std::vector<double> times;
  for (double t = 0; t < kSeconds;) {
    const double pace = series.pace(t);
    if (pace > 0) times.push_back(t);
    t += 1 / (rate * (pace > 0 ? pace : 1));
  }
  return times;
}

// Returns when the pictures arrive that were taken at these times. Pictures taken during a break are held up until its
// end, and then arrive faster than the camera takes them.
std::vector<double> after_breaks(std::vector<double> times, double rate) {
  double last = 0;
  for (double& time : times) {
    const double left = 12 - std::fmod(time, 20);  // seconds to the end of the break
    last = time = std::max(time + (left > 0 && left <= 2 ? left : 0), last + 0.4 / rate);
  }
  return times;
}

// Records a film whose pictures came at these times, in seconds. Returns whether the film had to be copied to correct
// its times.
bool record(const std::vector<double>& times, double first_pace) {
  const PackedDib picture = PackedDib::create(16, 16, 24);
  dovrin::VideoWriter film;
  std::string error;
  film.open(kPath, dovrin::VideoWriter::kFile, {.width = 16, .height = 16, .rate = first_pace}, error);
  for (size_t i = 0; i < times.size(); ++i) {
    // Frames come up to 2 ms late.
    const double came = times[i] + 0.002 * static_cast<double>(i * 7919 % 10) / 10;
    film.write(picture.view(),
               std::chrono::steady_clock::time_point(std::chrono::microseconds(std::lround(1e6 * came))));
  }
  if (!film.close(error)) printf("failed: %s\n", error.c_str());
  bool copied = false;
  film.put_in_time([&](size_t) { return copied = true; });
  return copied;
}

// Returns the times at which players show the pictures.
std::vector<double> shown_at() {
  std::vector<double> times;
  AVFormatContext* file = nullptr;
  if (avformat_open_input(&file, kPath.c_str(), nullptr, nullptr) < 0) return times;
  AVPacket* packet = av_packet_alloc();
  for (; av_read_frame(file, packet) >= 0; av_packet_unref(packet))
    if (packet->size > 0) times.push_back(static_cast<double>(packet->dts) * av_q2d(file->streams[0]->time_base));
  av_packet_free(&packet);
  avformat_close_input(&file);
  return times;
}

}  // namespace

int main() {
  const auto from = [](double begin, double before, double after) {
    return [=](double t) { return t < begin ? before : after; };
  };
  const Series all[] = {
      {"steady", from(0, 1, 1)},
      {"dark for 2 s", from(2, 0.25, 1)},
      {"slower, then faster", [&](double t) { return t < 20 ? 0.5 : from(40, 0.125, 1)(t); }},
      {"faster", from(60, 0.25, 1)},
      {"slower", from(60, 1, 0.25)},
      {"slower by a tenth", from(60, 1, 0.9)},
      {"stops for 30 s", [&](double t) { return t < 60 ? 1 : from(90, 0, 1)(t); }},
      {"slower bit by bit", [](double t) { return 1 - 0.75 * t / kSeconds; }},
      {"faster bit by bit", [](double t) { return 0.25 + 0.75 * t / kSeconds; }},
      {"breaks of the network", from(0, 1, 1), true},
      {"by turns", [](double t) { return std::fmod(t, 14) < 7 ? 0.25 : 1; }},
  };
  for (const Series& series : all) {
    double wrong = 0, count = 0;
    printf("%-20s", series.name);
    for (const double rate : {1, 5, 30, 120}) {
      const std::vector<double> taken = taken_at(series, rate);
      const bool copied = record(series.breaks ? after_breaks(taken, rate) : taken, rate * series.pace(0));
      const std::vector<double> shown = shown_at();
      double most = 0;
      for (size_t i = 0; i < taken.size(); ++i) {
        const double off = i < shown.size() ? std::abs(shown[i] - taken[i]) : HUGE_VAL;
        most = std::max(most, off);
        wrong += off > kWrong;
      }
      count += static_cast<double>(taken.size());
      printf("  %g a second: %.2f s off%s", rate, most, copied ? " (copied)" : "");
    }
    printf("\nratio: films %s wrong/all = %.3f\n", series.name, wrong / count);
  }
  std::filesystem::remove(kPath);
}
