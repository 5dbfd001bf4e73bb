#include "app/process/edf/wizard/capture_page.h"

#include <QHBoxLayout>
#include <QVBoxLayout>

#include "app/process/jobs/slider_page.h"
#include "lintavo/lintavo.h"
#include "ui/ask.h"

CEDFPage::CEDFPage(ImageList& frames) : frames_(frames) {
  auto* const take = add<QPushButton>("capture");
  clear_ = add<QPushButton>("clear");
  clear_->setAutoDefault(false);
  count_ = add<QLabel>("count");
  auto* const row = new QHBoxLayout;
  row->addWidget(label(count_));
  row->addWidget(count_, 1);
  row->addWidget(take);
  row->addWidget(clear_);
  auto* const column = new QVBoxLayout(this);
  column->addLayout(row);
  column->addWidget(page_description("ids_edf_captips"));
  localise("IDD_EDF_WITHOUT_CONTROLLER");
  connect(take, &QPushButton::clicked, this, &CEDFPage::capture);
  connect(clear_, &QPushButton::clicked, this, [this] {
    frames_.clear();
    show_count();
  });
}

void CEDFPage::capture() {
  std::optional<ImageListEntry> frame = snap_live_frame(LiveArea::Selection);
  if (!frame) return;
  const PackedDib& first = frames_.empty() ? frame->image : frames_[0].image;
  if (frame->image.width() != first.width() || frame->image.height() != first.height()) {
    ui::ask(this, lintavo_string("ids_imagesizemismatch"));
    return;
  }
  frames_.push_back(std::move(*frame));
  show_count();
}

void CEDFPage::show_count() {
  count_->setNum(static_cast<int>(frames_.size()));
  clear_->setEnabled(!frames_.empty());
  sheet()->set_buttons(frames_.size() >= 2 ? ui::PageSheet::Next : 0);
}
