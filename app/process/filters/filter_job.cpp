#include "app/process/filters/filter_job.h"

#include <QPointer>
#include <opencv2/core/ocl.hpp>

#include "app/base/app_state.h"
#include "app/process/edit/image_command.h"
#include "imaging/tools/opencv_run.h"
#include "ui/job.h"

namespace {

struct FilterJob : ui::Job {
  FilterJob(const Change& work, PackedDib picture) : filter(work), image(std::move(picture)) { percent = -1; }
  void run() override {
    cv::ocl::setUseOpenCL(opencl);  // each thread has its own switch
    const Result ended = run_opencv([this] { result = filter(image); }, &cancel);
    if (ended != Result::Done) result = ended;
  }

  const Change& filter;
  PackedDib image;
  const bool opencl = g_opencl_enabled;
  Result result = Result::Done;
};

}  // namespace

Result run_filter(CScopeView& view, QWidget* parent, const QString& undo_name, const Change& filter) {
  const QPointer<CScopeView> open = &view;
  ImageEdit edit(view);
  if (!edit) return Result::Stopped;
  FilterJob job(filter, edit.before());
  if (!ui::run_job(parent, undo_name, job) || !open) return Result::Stopped;
  if (job.result == Result::Done) {
    edit.show(job.image);
    edit.accept(undo_name);
  }
  tell_failure(parent, job.result);
  return job.result;
}
