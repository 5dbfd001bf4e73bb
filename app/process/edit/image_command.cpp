#include "app/process/edit/image_command.h"

#include <QPointer>
#include <opencv2/core/ocl.hpp>

#include "app/base/app_state.h"
#include "imaging/tools/opencv_run.h"
#include "lintavo/lintavo.h"
#include "ui/ask.h"
#include "ui/job.h"

namespace {

struct ChangeJob : ui::Job {
  ChangeJob(const Change& work, PackedDib picture) : change(work), image(std::move(picture)) { percent = -1; }
  void run() override {
    cv::ocl::setUseOpenCL(opencl);  // each thread has its own switch for OpenCL
    const Result ended = run_opencv([this] { result = change(image); }, &cancel);
    if (ended != Result::Done) result = ended;
  }

  const Change& change;
  PackedDib image;
  const bool opencl = g_opencl_enabled;
  Result result = Result::Done;
};

}  // namespace

State image_command_state(const Context& c, bool condition) {
  return c.view && c.view->may_edit() && condition ? State::Enabled : State::Disabled;
}

void tell_failure(QWidget* parent, Result result) {
  if (result == Result::NoMemory) ui::ask(parent, lintavo_string("ids_memory"));
  if (result == Result::Failed) ui::ask(parent, lintavo_string("ids_action_failed"));
}

Result apply_change(ImageEdit& edit, QWidget* parent, const QString& undo_name, const Change& change) {
  const QPointer<QWidget> owner = parent;
  ChangeJob job(change, edit.before());
  if (!ui::run_job(parent, undo_name, job) || !edit.view()) return Result::Stopped;
  if (job.result == Result::Done) {
    edit.show(job.image);
    edit.accept(undo_name);
  }
  tell_failure(owner, job.result);
  return job.result;
}

Result run_image_command(CScopeView& view, const QString& undo_name, const Change& change, QWidget* parent) {
  ImageEdit edit(view);
  return edit ? apply_change(edit, parent ? parent : &view, undo_name, change) : Result::Stopped;
}
