#include "app/capture/series_writer.h"

#include "app/base/capture_names.h"

namespace {
// How many images may wait to be saved; more could fill the memory, since one of 20 megapixels takes 60 MB.
constexpr size_t kMostTasks = 4;
}  // namespace

bool SeriesWriter::full() const {
  const platform::Lock lock(mutex_);
  return tasks_.size() >= kMostTasks;
}

bool SeriesWriter::save(const QString& folder, const ImageFile& frame, QString& error) {
  const PackedDib& image = frame.image;
  const auto path = MakeCaptureFileName(
      folder, {.size = {image.width(), image.height()}, .raw = image.raw(), .target = target_of(frame.info)});
  if (!path) {
    error = folder;
    return false;
  }
  Task task{*path, frame, save_options()};
  platform::Lock lock(mutex_);
  while (tasks_.size() >= kMostTasks) changed_.wait(lock);
  tasks_.push_back(std::move(task));
  files_to_come().clear();
  for (const Task& waiting : tasks_) files_to_come() << waiting.path;
  if (!thread_.joinable()) thread_ = std::thread([this] { run(); });
  changed_.notify_all();
  return true;
}

QString SeriesWriter::take_error() {
  const platform::Lock lock(mutex_);
  return std::exchange(error_, {});
}

void SeriesWriter::finish() {
  if (!thread_.joinable()) return;
  {
    const platform::Lock lock(mutex_);
    stop_ = true;
  }
  changed_.notify_all();
  thread_.join();
  files_to_come().clear();
  const platform::Lock lock(mutex_);
  stop_ = false;
}

void SeriesWriter::run() {
  platform::Lock lock(mutex_);
  for (;;) {
    while (!stop_ && tasks_.empty()) changed_.wait(lock);
    if (tasks_.empty()) return;
    const Task& task = tasks_.front();  // this reference stays valid while others add tasks
    lock.unlock();
    std::string why;
    // Looks for a free name again, since another program may have created a file with this name meanwhile.
    const QString path = free_path(task.path, 2, {});
    const bool saved = Morvessa_Save(path.toStdString(), task.file, task.options, why);
    lock.lock();
    if (!saved) error_ = task.path + ": " + QString::fromStdString(why);
    tasks_.pop_front();
    changed_.notify_all();
  }
}
