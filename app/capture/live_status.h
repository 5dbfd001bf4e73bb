// Updates the status bar's panes for a live window while it is the active one.
#pragma once
#include <QTimer>

#include "app/capture/live_source.h"

class Recordings;
class Series;
enum class StatusPane;

class LiveStatus {
 public:
  LiveStatus(const LiveSource&, const Series&, Recordings&);

  void update();  // updates all panes
  void tick();    // call this each second: it updates the panes whose contents change by themselves
  void show_rate();
  // For a film, shows the position and the seek bar; for a camera, the places of marker and watermark.
  void show_position();
  // Called for a click on the source's name: opens the folder of the present recording or time-lapse. If there is none,
  // shows the properties of a camera, or opens the folder of a film.
  void click_source();

  // These two functions control the countdown of long exposures.
  void exposure_changed(uint32_t microseconds);
  void exposure_began();  // called when a frame has come, since the next exposure begins then

 private:
  void show(StatusPane, const QString&, int percent = -1) const;
  void show_temperature();
  void show_countdown();

  const LiveSource& source_;
  const Series& series_;
  Recordings& recordings_;
  unsigned ticks_ = 0;
  struct {
    // `tenths` is the length of an exposure in tenths of a second, and `fields` the number of exposures in a frame.
    uint32_t tenths = 0, fields = 1;
    uint64_t since = 0;
  } exposure_;
  QTimer countdown_;
};
