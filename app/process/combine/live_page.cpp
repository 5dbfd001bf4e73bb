#include "app/process/combine/live_page.h"

#include <QGridLayout>

#include "app/imagewin/scope_frame.h"
#include "app/imagewin/scope_view.h"
#include "app/process/combine/slider_page.h"
#include "lintavo/lintavo.h"
#include "platform/memory.h"

namespace {

constexpr const char* kFrames = "frames";  // the property of a live view

ImageList kept_frames() {
  const CScopeFrame* const live = shell().live_window();
  return live ? live->view().property(kFrames).value<ImageList>() : ImageList();
}

}  // namespace

LivePage::LivePage(ImageList& frames, LiveArea area, const char* take, const char* clear)
    : frames_(frames),
      take_(add<QPushButton>(take)),
      clear_(add<QPushButton>(clear)),
      again_(add<QPushButton>("again")),
      count_(add<QLabel>("count")) {
  clear_->setAutoDefault(false);
  timer_.callOnTimeout(this, [this] { take_->setEnabled(live_frames_come()); });
  timer_.start(500);
  connect(take_, &QPushButton::clicked, this, [this, area] {
    if (std::optional<ImageListEntry> frame = snap_live_frame(area)) {
      keep_frames({});
      add_frame(std::move(*frame));
    }
    UpdateControls();
  });
  connect(again_, &QPushButton::clicked, this, [this] {
    for (const ImageListEntry& frame : kept_frames()) add_frame(frame);
    keep_frames({});
    activated();
  });
  connect(clear_, &QPushButton::clicked, this, [this] {
    if (!cancel()) return;
    clear_frames();
    activated();
  });
}

bool LivePage::cancel() {
  return frames_.size() < 2 ||
         ui::ask(this, format_text(lintavo_string("ids_discard_frames"), static_cast<int>(frames_.size())),
                 ui::Ask::NoYes) == ui::Answer::Yes;
}

QGridLayout* LivePage::controls(const char* tips) {
  auto* const grid = new QGridLayout;
  grid->addWidget(take_, 0, 0);
  grid->addWidget(clear_, 0, 1);
  grid->addWidget(label(count_), 1, 0);
  grid->addWidget(count_, 1, 1);
  grid->addWidget(again_, 2, 0, 1, 2);
  grid->addWidget(page_description(tips), 3, 0, 1, 2);
  grid->setRowStretch(3, 1);
  return grid;
}

// Over the panes at the side, since in the middle it would hide the video.
void LivePage::init() {
  sheet()->move(shell().window()->geometry().topLeft() + QPoint(0, 64));
}

void LivePage::activated() {
  take_->setFocus();  // eyes are on the specimen: the space bar takes a frame
  UpdateControls();
}

void LivePage::UpdateControls() {
  sheet()->set_buttons(frames_.size() >= 2 ? ui::PageSheet::Next : 0);
  clear_->setEnabled(!frames_.empty());
  again_->setVisible(!kept_frames().empty());
  count_->setNum(static_cast<int>(frames_.size()));
}

void bring_live_window() {
  if (CScopeFrame* const live = shell().live_window()) shell().activate(live);
}

void keep_frames(const ImageList& frames) {
  uint64_t size = 0;
  for (const ImageListEntry& frame : frames) size += frame.image.block().size();
  const bool kept = !frames.empty() && size < platform::memory_available() / 4;  // others need it more
  if (CScopeFrame* const live = shell().live_window())
    live->view().setProperty(kFrames, kept ? QVariant::fromValue(frames) : QVariant());
}
