// Saves the images of a series on a thread of its own, so that the live picture continues.
#pragma once
#include <QString>
#include <deque>
#include <thread>

#include "app/capture/live_source.h"
#include "platform/mutex.h"

// Names images and saves them on a thread. All functions are for the main thread only.
class SeriesWriter {
 public:
  SeriesWriter() = default;
  ~SeriesWriter() { finish(); }
  SeriesWriter(const SeriesWriter&) = delete;
  SeriesWriter& operator=(const SeriesWriter&) = delete;

  bool full() const;  // returns whether save() would have to wait
  // Gives the image to the thread, which saves it to a new file in `folder` or in a folder below it. The file appears
  // once it is complete. If the folder for the file can't be created, returns false and sets `error` to `folder`. Later
  // failures are returned by take_error().
  bool save(const QString& folder, const ImageFile&, QString& error);
  // Returns why an image couldn't be saved since the last call, or an empty text if there was no failure.
  QString take_error();
  void finish();  // waits until all images are saved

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
  std::deque<Task> tasks_ GUARDED_BY(mutex_);  // the thread is saving the first of these images
  QString error_ GUARDED_BY(mutex_);
  bool stop_ GUARDED_BY(mutex_) = false;
};
