#include "dovrin/timeline.h"

#include <algorithm>
#include <cmath>

namespace dovrin {

namespace {
// No more than this number of places in a row stay empty, since the file has an empty frame for each of them.
constexpr int64_t kMostSkipped = 50'000;
// steady_rate() leaves out this many seconds at the film's start, and needs at least as many after them.
constexpr double kSettled = 0.5;
// Seconds by which a picture may be shown too early; beyond that, places before it stay empty.
constexpr double kLittle = 0.05;
constexpr double kWrong = 0.1;       // seconds by which a picture must be shown too early or too late to count as wrong
constexpr double kLeastPlaces = 10;  // least and greatest number of places per second that finer_places chooses
constexpr double kMostPlaces = 1000;
constexpr size_t kFew = 4;  // least number of waits from picture to picture that show a camera's rate
}  // namespace

int64_t Timeline::add(std::chrono::steady_clock::time_point came, uint32_t gap) {
  if (pictures_.empty()) first_ = came;
  const int64_t number = pictures_.empty() ? 0 : pictures_.back().number + 1 + std::min<int64_t>(gap, kMostSkipped);
  pictures_.push_back({std::chrono::duration<double>(came - first_).count(), number, 0});
  return number;
}

bool Timeline::ready() const {
  return placed_ < pictures_.size() && followed(placed_);
}

// While the camera keeps its rate, its pictures have places without gaps, and the film has their mean rate. When a
// picture would be shown too early by more than kLittle, the camera has become slower or has paused, and places before
// this picture stay empty. From then on each picture gets the place that is nearest to its time.
int64_t Timeline::place_next() {
  Picture& now = pictures_[placed_];
  now.place = now.number;
  if (placed_ > 0) {
    const Picture& last = pictures_[placed_ - 1];
    now.time = time_taken();
    const int64_t step = now.number - last.number;
    now.place = last.place + step;
    if (const double rate = steady_rate(); rate > 0) {
      behind_ += (now.time - last.time) * rate - static_cast<double>(step);
      const bool steady = last.place == last.number;
      // The last picture of a film may come seconds late, since network cameras hold it back until the connection
      // counts as lost. That mustn't leave places empty before it.
      const bool held_back = steady && placed_ + 1 == pictures_.size();
      if (!held_back && behind_ > std::max(0.5, steady ? kLittle * rate : 0)) {
        const int64_t empty = std::min<int64_t>(std::llround(behind_), kMostSkipped + 1 - step);
        now.place += empty;
        behind_ -= static_cast<double>(empty);
      }
    }
    if (last.time < kSettled) from_ = placed_;
    if (followed(placed_)) to_ = placed_;
  }
  ++placed_;
  return now.place;
}

// Returns when the next picture without a place was taken. When the program was held up, pictures come late, and soon
// after each other. Each of them was taken at least the usual wait before the next one.
double Timeline::time_taken() const {
  const Picture &now = pictures_[placed_], &last = pictures_[placed_ - 1];
  size_t i = placed_;
  while (i + 1 < pictures_.size() && pictures_[i].time - now.time < kAhead) ++i;
  // If the camera has become faster, its pictures follow each other sooner than usual, but aren't late. Then the
  // longest wait between them is short, too.
  const double wait = std::min(usual_wait(), i - placed_ < kFew ? HUGE_VAL : waits(placed_, i).second);
  const auto between = [&](const Picture& a, const Picture& b) {
    return wait * static_cast<double>(b.number - a.number);
  };
  double taken = pictures_[i].time;
  for (; i > placed_; --i) taken = std::min(taken - between(pictures_[i - 1], pictures_[i]), pictures_[i - 1].time);
  return std::min(now.time, std::max(taken, last.time + between(last, now)));
}

// Returns the shortest and the longest time from picture to picture between these two pictures.
std::pair<double, double> Timeline::waits(size_t from, size_t to) const {
  double shortest = HUGE_VAL, longest = 0;
  for (size_t i = from; i < to; ++i) {
    const Picture &a = pictures_[i], &b = pictures_[i + 1];
    const double wait = (b.time - a.time) / static_cast<double>(b.number - a.number);
    shortest = std::min(shortest, wait);
    longest = std::max(longest, wait);
  }
  return {shortest, longest};
}

// Returns the usual time from one picture to the next, measured over the second before the last picture that has a
// place. The longest wait doesn't count, since the camera may have paused. Returns 0 if the pictures come at irregular
// times, as when they are triggered by hand.
double Timeline::usual_wait() const {
  const Picture& last = pictures_[placed_ - 1];
  double longest = 0;
  int64_t in_longest = 0;
  size_t from = placed_ - 1;
  for (; from > 0 && last.time - pictures_[from].time < 1; --from) {
    const Picture &a = pictures_[from - 1], &b = pictures_[from];
    if (b.time - a.time < longest) continue;
    longest = b.time - a.time;
    in_longest = b.number - a.number;
  }
  const double since = last.time - pictures_[from].time;
  if (since < 1 || placed_ <= kFew) return expected_;
  if (placed_ - 1 - from >= kFew)
    return (since - longest) / static_cast<double>(last.number - pictures_[from].number - in_longest);
  const auto [least, most] = waits(placed_ - 1 - kFew, placed_ - 1);
  return most < 1.2 * least ? least : 0;
}

// Returns the film's rate so far, or 0 if the film is still too short to measure the rate exactly.
double Timeline::steady_rate() const {
  const Picture &from = pictures_[from_], &to = pictures_[to_];
  const double seconds = to.time - from.time;
  return seconds < kSettled ? 0 : static_cast<double>(to.place - from.place) / seconds;
}

double Timeline::rate() const {
  if (placed_ == 0) return 0;
  const double steady = steady_rate();
  const Picture& last = pictures_[placed_ - 1];
  return steady > 0 || last.time <= 0 ? steady : static_cast<double>(last.place) / last.time;
}

double Timeline::finer_places(std::vector<int64_t>& places) const {
  const double present = rate();
  if (present == 0) return 0;
  const Picture& sure = pictures_[from_];
  const auto wrong = std::ranges::count_if(pictures_, [&](const Picture& picture) {
    const double shown = static_cast<double>(picture.place - sure.place) / present;
    return std::abs(shown - (picture.time - sure.time)) > kWrong;
  });
  // A few pictures that came late may seem wrong. They aren't worth a copy of the film, which may take minutes.
  if (200 * wrong <= std::ssize(pictures_)) return 0;
  // Each picture needs a place of its own, even in that second of the film in which the most pictures came. Otherwise
  // pictures would be moved to other times, and these errors would add up.
  double finer = std::max(present, kLeastPlaces);
  for (size_t i = 0, from = 0; i < pictures_.size(); ++i) {
    const auto since = [&](size_t earlier) { return pictures_[i].time - pictures_[earlier].time; };
    while (since(from + 1) >= 1) ++from;
    if (since(from) >= 1) finer = std::max(finer, static_cast<double>(i - from) / since(from));
  }
  finer = std::min(finer, kMostPlaces);
  // Where several pictures have the same place, the last of them keeps it, and the others take the places just before.
  places.resize(pictures_.size());
  int64_t next = INT64_MAX;
  for (size_t i = pictures_.size(); i-- > 0;)
    next = places[i] = std::min<int64_t>(next - 1, std::llround(pictures_[i].time * finer));
  return finer;
}

}  // namespace dovrin
