// Makes the recordings of a live window: single files, batches of files, broadcasts.
#pragma once
#include <QTimer>

#include "app/capture/batch_plan.h"
#include "app/capture/live_source.h"

class Recordings {
 public:
  explicit Recordings(LiveSource&);

  // Each function can_... returns whether its command can be used now: to start a recording, or to end the present one.
  bool can_record() const;
  void ToggleRecord();
  static bool batch() { return camera_context().mask & kFlagBatch; }  // returns whether a batch is running
  bool batch_waits() const { return pause_.isActive(); }  // returns whether a batch is waiting between two of its files
  bool can_batch_record() const;
  void ToggleBatchRecord();
  void end_batch();
  bool can_broadcast() const;
  void ToggleBroadcast();

  void OnCaptureState(DovrinCaptureEnd);  // handles UM_CAPTURE_STATE
  void close();

  QString status();        // returns the progress of the present file or batch, or an empty text if there is none
  QString folder() const;  // returns the folder of the present file or batch, or an empty text if there is none

 private:
  bool can_start_file() const;
  void record_as_asked();
  bool start_file(bool ask, QString& error);
  void next_of_batch();
  void file_ended();
  void changed();
  void began_or_ended();

  LiveSource& source_;
  BatchPlan plan_{};
  unsigned done_ = 0;  // how many files of the batch are finished
  QTimer pause_;
  uint64_t free_mib_ = 0;
  unsigned status_calls_ = 0;  // how often status() was called since the last recording began
};
