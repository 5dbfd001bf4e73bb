#include "app/capture/series_writer.h"

#include <QFile>
#include <utility>

#include "app/base/capture_names.h"

namespace {
constexpr size_t kMostTasks = 4;  // images of 20 megapixels have 60 MB each
}

bool SeriesWriter::full() const {
  const std::lock_guard guard(lock_);
  return tasks_.size() >= kMostTasks;
}

bool SeriesWriter::save(const QString& folder, const PackedDib& image, const CaptureInfo& info, QString& error) {
  const auto path =
      MakeCaptureFileName(folder, QDateTime::currentDateTime(), {image.width(), image.height()}, image.raw(), 0);
  QFile file(path.value_or(folder));
  // The empty file keeps the name until the image is written.
  if (!path || !file.open(QFile::WriteOnly | QFile::NewOnly)) {
    error = path ? *path + ": " + file.errorString() : folder;
    return false;
  }
  Task task{path->toStdString(), {}, save_options()};
  task.file.image = image;
  task.file.info = info;
  std::unique_lock lock(lock_);
  changed_.wait(lock, [this] { return tasks_.size() < kMostTasks; });
  tasks_.push_back(std::move(task));
  if (!thread_.joinable()) thread_ = std::thread([this] { run(); });
  changed_.notify_all();
  return true;
}

QString SeriesWriter::take_error() {
  const std::lock_guard guard(lock_);
  return std::exchange(error_, {});
}

void SeriesWriter::finish() {
  if (!thread_.joinable()) return;
  {
    const std::lock_guard guard(lock_);
    stop_ = true;
  }
  changed_.notify_all();
  thread_.join();
  stop_ = false;
}

void SeriesWriter::run() {
  std::unique_lock lock(lock_);
  for (;;) {
    changed_.wait(lock, [this] { return stop_ || !tasks_.empty(); });
    if (tasks_.empty()) return;
    const Task& task = tasks_.front();  // stays where it is while others are added
    lock.unlock();
    std::string why;
    const QString path = QString::fromStdString(task.path);
    const bool saved = Morvessa_Save(task.path, task.file, task.options, why);
    if (!saved) QFile::remove(path);
    lock.lock();
    if (!saved && error_.isEmpty()) error_ = path + ": " + QString::fromStdString(why);
    tasks_.pop_front();
    changed_.notify_all();
  }
}
