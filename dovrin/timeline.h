// The places of a film's pictures, which decide when players show them.
#pragma once
#include <chrono>
#include <cstddef>
#include <cstdint>
#include <utility>
#include <vector>

namespace dovrin {

// Gives each picture of a film a place. A film is a row of places, and players show each of them for the same time.
// While a place is empty, they go on showing the picture before it.
class Timeline {
 public:
  // `expected` is the time in seconds that probably passes from one picture to the next.
  explicit Timeline(double expected = 0) : expected_(expected) {}

  // Adds a picture that came at this time, and returns its number. `gap` pictures are missing just before it, and count
  // in the numbers.
  int64_t add(std::chrono::steady_clock::time_point came, uint32_t gap);
  // Whether place_next() may be called. At the end of the film it may be called for the remaining pictures as well.
  bool ready() const;
  // Gives the next picture its place, and returns this place. Pictures get their places in the order in which they were
  // added.
  int64_t place_next();

  // Returns the number of places per second at which the pictures are shown at their times, or 0 if that isn't known.
  double rate() const;
  // Finds new places for all pictures, with more places per second, if some are shown at wrong times. That happens when
  // the camera becomes faster, since the earlier pictures then need empty places between them, and when a camera that
  // takes only a few pictures per second becomes slower. Returns the number of places per second, or 0 if the film is
  // right as it is.
  double finer_places(std::vector<int64_t>& places) const;

 private:
  struct Picture {
    double time;     // seconds from the first picture to this one; place_next() corrects it if the picture came late
    int64_t number;  // the picture's number, where missing pictures count, too
    int64_t place;
  };
  bool followed(size_t i) const { return pictures_.back().time - pictures_[i].time >= kAhead; }
  // `time` is at first the time at which a picture came. Pictures may come late, so place_next() replaces it by
  // time_taken(), the time at which the picture was probably taken.
  double time_taken() const;
  double usual_wait() const;
  std::pair<double, double> waits(size_t from, size_t to) const;
  double steady_rate() const;

  // A picture gets its place only when the pictures of the following kAhead seconds have come, since they show whether
  // it came late.
  static constexpr double kAhead = 1;

  double expected_;
  std::chrono::steady_clock::time_point first_;
  std::vector<Picture> pictures_;
  size_t placed_ = 0;  // number of pictures that have a place
  // The rate is measured between these two pictures: the first one whose time is certain, and the last one.
  size_t from_ = 0, to_ = 0;
  double behind_ = 0;  // by how many places the film is shorter than the time that has passed
};

}  // namespace dovrin
