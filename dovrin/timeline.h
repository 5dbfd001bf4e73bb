// The places of a film's pictures, which decide when players show them.
#pragma once
#include <chrono>
#include <cstddef>
#include <cstdint>
#include <vector>

namespace dovrin {

// Gives each picture of a film a place. A film is a row of places, and players show each of them for the same time.
// While a place is empty, they go on showing the picture before it.
class Timeline {
 public:
  // `wait` is the time in seconds that probably passes from one picture to the next.
  explicit Timeline(double wait = 0) : wait_(wait) {}

  // Adds a picture that came at this time, and returns its number. `gap` is the number of pictures that are missing
  // just before it. Missing pictures are numbered, too: after picture 4 and a gap of 2 comes picture 7.
  int64_t add(std::chrono::steady_clock::time_point came, uint32_t gap);
  // Whether place_next() may be called. A picture waits for those of the next second, since they show whether it came
  // late. If it may be very late, it waits longer, since the program then needs more time to catch up. At the end of
  // the film place_next() may be called for the remaining pictures as well.
  bool ready() const;
  // Gives the next picture its place, and returns this place. Pictures get their places in the order in which they were
  // added.
  int64_t place_next();

  // Returns how many places a player must show per second, so that the film runs as fast as the recorded scene did.
  // Returns 0 if that isn't known.
  double rate() const { return rate_; }
  // Finds new places for all pictures, with more places per second, if some pictures are shown at wrong times. That
  // happens when the camera becomes faster: the film's rate rises, and its earlier pictures are shown too early. It
  // also happens when a slow camera becomes even slower: with only a few places per second, even the nearest place can
  // be far from a picture's time. Returns the number of places per second, or 0 if the film is right as it is.
  double finer_places(std::vector<int64_t>& places) const;

 private:
  struct Picture {
    double time;    // seconds from the first picture to this one; place_next() corrects it if the picture came late
    double number;  // the picture's number, where missing pictures count, too
    double place;
  };
  double time_taken();

  std::chrono::steady_clock::time_point first_;
  std::vector<Picture> pictures_;
  size_t placed_ = 0;  // number of pictures that have a place
  size_t sure_ = 0;    // the first picture whose time is certain; the rate is measured from there
  // The usual time in seconds from one picture to the next. A picture counts as late if the next ones follow it sooner
  // than this. When pictures come unevenly, as with a trigger by hand, this time may only become shorter, so that
  // pictures in quick succession don't count as late.
  double wait_;
  double rate_ = 0;    // the film's frame rate, in places per second, or 0 if it isn't known
  double behind_ = 0;  // how many more places the film needs to last as long as the recorded scene
};

}  // namespace dovrin
