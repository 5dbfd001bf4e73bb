// Saves the images of a series on a thread of its own, so that the live picture runs on.
#pragma once
#include <QString>
#include <deque>
#include <thread>

#include "app/capture/live_source.h"
#include "platform/mutex.h"

// Main thread only.
class SeriesWriter {
 public:
  SeriesWriter() = default;
  ~SeriesWriter() { finish(); }
  SeriesWriter(const SeriesWriter&) = delete;
  SeriesWriter& operator=(const SeriesWriter&) = delete;

  bool full() const;  // save() would wait
  // Into a new file in this folder, which appears when it is whole. False: error tells why there can be none.
  bool save(const QString& folder, const ImageFile&, QString& error);
  QString take_error();  // why an image could not be saved since the last call; empty: all could
  void finish();         // returns when all are saved

 private:
  struct Task {
    QString path;
    ImageFile file;
    SaveOptions options;
  };
  void run();

  std::thread thread_;

  mutable platform::Mutex mutex_;
  platform::Condition changed_;
  std::deque<Task> tasks_ GUARDED_BY(mutex_);  // the first one is being saved
  QString error_ GUARDED_BY(mutex_);
  bool stop_ GUARDED_BY(mutex_) = false;
};
