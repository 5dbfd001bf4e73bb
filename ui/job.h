// Runs long work on a thread of its own, with a progress dialog.
#pragma once
#include <QString>
#include <atomic>
#include <functional>

class QWidget;

namespace ui {

struct Job {
  virtual ~Job() = default;
  // Runs on the worker's thread, so it may not use widgets; long loops must look at `cancel` often.
  virtual void run() = 0;
  std::atomic<bool> cancel{false};
  std::atomic<int> percent{0};  // how much of the work is done; at -1 the bar only shows that the work goes on
};

// Runs the job under a modal progress dialog with Cancel, and returns when the job's thread has ended. Short jobs show
// no dialog. Returns false if the job was cancelled or has failed. The user has already been told of a failure.
bool run_job(QWidget* parent, const QString& title, Job& job);

// Does the same as run_job, but without Cancel, for work that can't be cancelled, such as writing a file. Returns false
// if the work has failed.
bool run_to_end(QWidget* parent, const QString& title, const std::function<void()>& work);

}  // namespace ui
