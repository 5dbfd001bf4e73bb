#include "app/imagewin/file_jobs.h"

#include <QFileInfo>
#include <functional>
#include <utility>

#include "lintavo/lintavo.h"
#include "platform/cancel.h"
#include "ui/ask.h"
#include "ui/job.h"
#include "ui/wait_cursor.h"

namespace {

constexpr qint64 kManyPixels = 0x500001, kManyBytes = 8 << 20;

struct FileJob : ui::Job {
  explicit FileJob(std::function<bool(std::string& error)> w) : work(std::move(w)) { percent = -1; }
  void run() override {
    const platform::CancelScope scope(&cancel);
    done = work(error);
  }
  // False: cancelled, or the user knows already that it could not run.
  bool run_for(QWidget* parent, const char* title, const QString& path, bool large) {
    if (large) return ui::run_job(parent, format_text(lintavo_string(title), QFileInfo(path).fileName()), *this);
    const ui::WaitCursor wait;
    run();
    return true;
  }

  std::function<bool(std::string&)> work;
  bool done = false;
  std::string error;
};

}  // namespace

bool write_image_file(QWidget* parent, const QString& path, const ImageFile& file, const SaveOptions& options) {
  FileJob job([&](std::string& error) { return Morvessa_Save(path.toStdString(), file, options, error); });
  const bool large = qint64{file.image.width()} * file.image.height() >= kManyPixels;
  if (job.run_for(parent, "ids_file_saving", path, large) && !job.done) {
    ui::ask(parent,
            job.error.empty() ? lintavo_string("ids_savefilefail2")
                              : format_text(lintavo_string("ids_savefilefail1"), path, job.error),
            ui::Ask::Error);
  }
  return job.done;  // also when Cancel came too late
}

bool read_image_file(QWidget* parent, const QString& path, ImageFile& file) {
  FileJob job([&](std::string& error) { return Morvessa_Open(path.toStdString(), file, error); });
  if (!job.run_for(parent, "ids_file_opening", path, QFileInfo(path).size() >= kManyBytes)) return false;
  if (!job.done) tell_not_opened(parent, path, job.error);
  return job.done;
}

void tell_not_opened(QWidget* parent, const QString& path, const std::string& why) {
  const QString text = format_text("%s: %s", lintavo_string("ids_err_openfile"), path);
  ui::ask(parent, why.empty() ? text : text + '\n' + QString::fromStdString(why), ui::Ask::Error);
}
