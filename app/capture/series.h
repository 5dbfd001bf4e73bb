// Saves series of pictures from a live window: the pictures of a time-lapse, which astronomy mode calls Auto Capture,
// and the frames of a trigger sequence. SeriesWriter names and writes the files.
#pragma once
#include <QElapsedTimer>
#include <QTimer>

#include "app/capture/series_writer.h"
#include "app/capture/snaps.h"
#include "app/capture/time_lapse_block.h"

class Series {
 public:
  Series(LiveSource&, Snaps&);

  // ---- The time-lapse
  // Returns whether a time-lapse is running.
  static bool auto_capture() { return camera_context().mask & kFlagTimeLapse; }
  bool can_auto_capture() const;  // returns whether a time-lapse can be started or ended
  void ToggleAutoCapture();
  void end_auto_capture();
  QString status() const;  // returns the progress of the time-lapse as a text for the status bar
  // Returns the base folder of the time-lapse. The images may lie in a sub-folder of it.
  const QString& folder() const { return folder_; }

  void frame_came();    // call this for each frame of the source
  void tell_failure();  // tells the user if an image couldn't be saved; called from time to time
  void close();         // ends all series, and returns when every image is saved

 private:
  bool step();
  bool was_under_way() const;
  bool take_image();
  void sequence_frame(bool saved);
  bool save(DovrinFormat, const QString& folder, bool of_sequence);
  void failed(const QString& why);

  LiveSource& source_;
  Snaps& snaps_;
  SeriesWriter writer_;
  bool failed_ = false;       // whether an image of the present series couldn't be saved; then the user has been told
  bool of_sequence_ = false;  // whether the last image belonged to a trigger sequence, and not to a time-lapse

  TimeLapse plan_;
  QString folder_;  // the value of capture_folder() when the time-lapse began
  QTimer timer_;
  QElapsedTimer began_;
  int taken_ = 0;
  bool fresh_ = false;     // whether a frame has come since the last image was saved
  uint32_t number_ = 0;    // number of the last frame that came
  unsigned left_out_ = 0;  // number of frames that the time-lapse missed, since the window or the disk was busy
};
