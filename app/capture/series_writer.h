// Saves the images of a series on a thread of its own, so that the live picture runs on.
#pragma once
#include <QString>
#include <condition_variable>
#include <deque>
#include <mutex>
#include <string>
#include <thread>

#include "morvessa/morvessa.h"

// Main thread only.
class SeriesWriter {
 public:
  SeriesWriter() = default;
  ~SeriesWriter() { finish(); }
  SeriesWriter(const SeriesWriter&) = delete;
  SeriesWriter& operator=(const SeriesWriter&) = delete;

  bool full() const;  // save() would wait
  // Into a new file in this folder, named by the settings. False: error tells why there can be none.
  bool save(const QString& folder, const PackedDib&, const CaptureInfo&, QString& error);
  QString take_error();  // why an image could not be saved since the last call; empty: all could
  void finish();         // returns when all are saved

 private:
  struct Task {
    std::string path;
    ImageFile file;
    SaveOptions options;
  };
  void run();

  std::thread thread_;

  mutable std::mutex lock_;  // for all below
  std::condition_variable changed_;
  std::deque<Task> tasks_;  // the first one is being saved
  QString error_;
  bool stop_ = false;
};
