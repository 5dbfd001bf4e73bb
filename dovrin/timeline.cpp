#include "dovrin/timeline.h"

#include <algorithm>
#include <cmath>

namespace dovrin {

namespace {
// No more than this number of places in a row stay empty, since the file has an empty frame for each of them.
constexpr double kMostSkipped = 50'000;
constexpr double kSettled = 0.5;  // seconds at the film's start that don't count in its rate
constexpr double kLittle = 0.05;  // a rate counts as steady if pictures come at most this many seconds early or late
constexpr double kWrong = 0.1;    // seconds by which a picture must be shown too early or too late to count as wrong
constexpr double kLeastPlaces = 10, kMostPlaces = 1000;  // limits for the places per second that finer_places chooses
constexpr double kLongestWait = 4;  // ready() waits no longer once another picture has come this many seconds later
constexpr size_t kFew = 5;          // a camera's rate is computed from at least this many intervals between pictures
}  // namespace

int64_t Timeline::add(std::chrono::steady_clock::time_point came, uint32_t gap) {
  if (pictures_.empty()) first_ = came;
  const double number = pictures_.empty() ? 0 : pictures_.back().number + 1 + std::min<double>(gap, kMostSkipped);
  pictures_.push_back({std::chrono::duration<double>(came - first_).count(), number, 0});
  return static_cast<int64_t>(number);
}

bool Timeline::ready() const {
  if (placed_ >= pictures_.size()) return false;
  const Picture &now = pictures_[placed_], &last = pictures_[placed_ > 0 ? placed_ - 1 : 0];
  const double late = now.time - last.time - wait_ * (now.number - last.number);
  return pictures_.back().time - now.time >= std::clamp(4 * late, 1.0, kLongestWait);
}

// As long as the camera keeps its rate, a picture's place in the film is its number, and the film has the camera's mean
// rate. If a picture would be shown too early at this place, it gets a later one, and the places between stay empty.
// From then on each picture gets the place that is nearest to its time.
int64_t Timeline::place_next() {
  Picture& now = pictures_[placed_];
  if (placed_ > 0) {
    const Picture &last = pictures_[placed_ - 1], &sure = pictures_[sure_];
    const double step = now.number - last.number, seconds = last.time - sure.time;
    now.time = time_taken();
    now.place = last.place + step;
    // At the film's start, and as long as the film is shorter than 2 seconds, every picture changes the rate. After
    // that, only pictures for which ready() is true change it. It is false for the pictures in the film's last second:
    // their times are uncertain, since they may have come late.
    if (seconds >= kSettled && pictures_.back().time >= 2) {
      if (ready()) rate_ = (last.place - sure.place) / seconds;
      behind_ += (now.time - last.time) * rate_ - step;
    } else if (now.time > 0) {
      rate_ = now.place / now.time;
    }
    // When the connection to a network camera is lost, the last picture comes late: only once the loss is noticed. So
    // it is placed right after the picture before it, without a gap for the delay.
    const bool steady = last.place == last.number, held_back = steady && placed_ + 1 == pictures_.size();
    if (!held_back && behind_ > std::max(0.5, steady ? kLittle * rate_ : 0)) {
      const double empty = std::min(std::round(behind_), kMostSkipped + 1 - step);
      now.place += empty;
      behind_ -= empty;
    }
    if (last.time < kSettled) sure_ = placed_;
  }
  ++placed_;
  return static_cast<int64_t>(now.place);
}

// Returns the time at which the picture pictures_[placed_] was taken. After a delay in the program, several pictures
// come late and in quick succession. Their times are then counted back from the last of them, with wait_ seconds from
// one picture to the next.
double Timeline::time_taken() {
  const Picture &now = pictures_[placed_], &last = pictures_[placed_ - 1];
  size_t from = placed_ - 1;
  while (from > 0 && (placed_ - from <= kFew || last.time - pictures_[from].time < 1)) --from;
  const Picture& first = pictures_[from];
  const double mean = (last.time - first.time) / (last.number - first.number);
  const auto even = [&](const Picture& picture) {
    return std::abs(first.time + mean * (picture.number - first.number) - picture.time) < kLittle;
  };
  if (from > 0) wait_ = std::all_of(&first, &last, even) ? mean : std::min(wait_, mean);
  double taken = now.time, longest = 0;
  for (size_t i = placed_ + 1; i < pictures_.size(); ++i) {
    const Picture &before = pictures_[i - 1], &next = pictures_[i];
    longest = std::max(longest, (next.time - before.time) / (next.number - before.number));
    taken = std::min(taken, next.time - wait_ * (next.number - now.number));
  }
  // If the pictures of a whole second after this one all came at short intervals, the camera has become faster, and
  // this picture isn't late.
  if (pictures_.back().time - now.time >= 1 && longest < 0.7 * wait_) return now.time;
  return std::min(now.time, std::max(taken, last.time + wait_ * (now.number - last.number)));
}

double Timeline::finer_places(std::vector<int64_t>& places) const {
  if (rate_ == 0) return 0;
  const Picture& sure = pictures_[sure_];
  const auto wrong = std::ranges::count_if(pictures_, [&](const Picture& picture) {
    return std::abs((picture.place - sure.place) / rate_ - (picture.time - sure.time)) > kWrong;
  });
  // A few pictures may count as wrong just because they came late. New places aren't worthwhile for them, since the
  // whole film would have to be copied, which may take minutes.
  if (200 * wrong <= std::ssize(pictures_)) return 0;
  // Each picture needs a place of its own, even in that second of the film in which the most pictures came. Otherwise
  // pictures would be moved to other times, and these errors would add up.
  size_t most = 0;
  for (size_t i = 0, from = 0; i < pictures_.size(); ++i) {
    while (pictures_[i].time - pictures_[from].time > 1) ++from;
    most = std::max(most, i - from + 1);
  }
  const double finer = std::clamp(static_cast<double>(most), kLeastPlaces, kMostPlaces);
  // Where several pictures have the same place, the last of them keeps it, and the others take the places just before.
  places.resize(pictures_.size());
  int64_t next = INT64_MAX;
  for (size_t i = pictures_.size(); i-- > 0;)
    next = places[i] = std::min<int64_t>(next - 1, std::llround(pictures_[i].time * finer));
  return finer;
}

}  // namespace dovrin
