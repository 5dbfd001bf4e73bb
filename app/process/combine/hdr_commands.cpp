#include "app/process/combine/hdr_commands.h"

#include <QFileInfo>
#include <QStringList>
#include <QVBoxLayout>
#include <utility>

#include "app/process/combine/image_job.h"
#include "app/process/combine/image_picker.h"
#include "imaging/tools/hdr_fusion.h"
#include "lintavo/lintavo.h"
#include "ui/modal.h"

namespace {

class CHdrDlg : public ui::Dialog {
 public:
  CHdrDlg(QWidget* parent, ImageList available, ImageList& chosen) : Named(parent) {
    auto* const picker = new ImagePicker("IDD_HDR", std::move(available), ImagePicker::Sizes::Same, chosen);
    picker->layout()->setContentsMargins({});
    auto* const column = new QVBoxLayout(this);
    column->addWidget(picker);
    column->addWidget(add_buttons());
    localise("IDD_HDR");
    ok_button()->setEnabled(false);
    connect(picker, &ImagePicker::changed, this, [this, picker] { ok_button()->setEnabled(picker->enough()); });
  }
};

JobResult fuse(const ImageList& list, ui::Job& job) {
  const std::vector<PackedDib> images = images_of(list);
  for (const PackedDib& image : images) {
    if (image.width() != images[0].width() || image.height() != images[0].height())
      return {{}, lintavo_string("ids_imagesizemismatch")};
  }
  job.percent = -1;
  PackedDib fused = images.size() >= 2 ? ipex_hdr_fuse(images, &job.cancel) : PackedDib();
  return {.made = made_of(std::move(fused), list), .failure = lintavo_string("ids_hdr_fail")};
}

JobResult HdrWorker(const std::vector<std::string>& paths, ui::Job& job) {
  ImageList images;
  QStringList left_out;
  for (size_t i = 0; i < paths.size() && !job.cancel; ++i) {
    ImageListEntry file = load_job_file(paths[i]);
    job.percent = static_cast<int>(i * 100 / paths.size());
    if (!file.image) {
      left_out << QFileInfo(QString::fromStdString(paths[i])).fileName();
      continue;
    }
    if (file.image.bits() != 24) return {{}, lintavo_string("ids_hdr_fail")};
    images.push_back(std::move(file));
  }
  JobResult result = fuse(images, job);
  if (!left_out.isEmpty()) result.note = format_text(lintavo_string("ids_hdr_part"), left_out.join('\n'));
  return result;
}

}  // namespace

void fuse_open_exposures(const Context&) {
  ImageList chosen;
  if (ui::Modal<CHdrDlg>(shell().window(), open_images(), chosen).run() != QDialog::Accepted) return;
  run_image_job(lintavo_string("IDD_PROGRESS"), [&](ui::Job& job) { return fuse(chosen, job); });
}

void fuse_browser_exposures(const Context&) {
  run_image_job(lintavo_string("IDD_PROGRESS"),
                [paths = browser_paths()](ui::Job& job) { return HdrWorker(paths, job); });
}
