#include "app/process/filters/filter_job.h"

#include <QPointer>
#include <opencv2/core/ocl.hpp>

#include "app/base/app_state.h"
#include "app/process/edit/image_command.h"
#include "imaging/tools/opencv_run.h"
#include "ui/job.h"

namespace {

struct FilterJob : ui::Job {
  FilterJob(const Filter& work, PackedDib picture) : filter(work), image(std::move(picture)) { percent = -1; }
  void run() override {
    cv::ocl::setUseOpenCL(opencl);  // each thread has its own switch
    const ToolStatus thrown = run_opencv([this] { result = filter(image); }, &cancel);
    if (thrown != kToolDone) result = thrown;
  }

  const Filter& filter;
  PackedDib image;
  const bool opencl = g_opencl_enabled;
  int result = 0;
};

}  // namespace

Filtered run_filter(CScopeView& view, QWidget* parent, const QString& undo_name, const Filter& filter) {
  const QPointer<CScopeView> open = &view;
  ImageEdit edit(view);
  if (!edit) return Filtered::Stopped;
  FilterJob job(filter, edit.before());
  if (!ui::run_job(parent, undo_name, job) || !open) return Filtered::Stopped;
  if (job.result == 0) return Filtered::Unchanged;
  if (job.result < 0) {
    report_filter_status(parent, static_cast<ToolStatus>(job.result));
    return Filtered::Stopped;
  }
  apply_change(edit, undo_name, [&job](PackedDib& image) {
    image = std::move(job.image);
    return 1;
  });
  return Filtered::Recorded;
}
