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
  void tick();    // called each second, for the panes that change by themselves
  void show_rate();
  void show_position();  // for a file, also shows the seek bar, which takes some of the picture's room
  void click_source();   // opens the folder of the present recording or time-lapse, or else the source's properties

  // These functions are for the countdown of long exposures.
  void exposure_changed(uint32_t microseconds);
  void exposure_began();  // called when a frame has come

 private:
  void show(StatusPane, const QString&, int percent = -1) const;
  void show_temperature();
  void show_countdown();

  const LiveSource& source_;
  const Series& series_;
  Recordings& recordings_;
  unsigned ticks_ = 0;
  struct {
    // The length of an exposure in tenths of a second; `fields` exposures make a frame.
    uint32_t tenths = 0, fields = 1;
    uint64_t since = 0;
  } exposure_;
  QTimer countdown_;
};
