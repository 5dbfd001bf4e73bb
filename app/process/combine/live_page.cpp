#include "app/process/combine/live_page.h"

#include <QGridLayout>

#include "app/imagewin/scope_frame.h"
#include "app/imagewin/scope_view.h"
#include "lintavo/lintavo.h"

LivePage::LivePage(ImageList& frames, LiveArea area, const char* take, const char* clear)
    : frames_(frames), take_(add<QPushButton>(take)), clear_(add<QPushButton>(clear)), count_(add<QLabel>("count")) {
  clear_->setAutoDefault(false);
  timer_.callOnTimeout(this, [this] { take_->setEnabled(live_frames_come()); });
  timer_.start(500);
  connect(take_, &QPushButton::clicked, this, [this, area] {
    if (std::optional<ImageListEntry> frame = snap_live_frame(area)) add_frame(std::move(*frame));
    UpdateControls();
  });
  connect(clear_, &QPushButton::clicked, this, [this] {
    clear_frames();
    activated();
  });
}

bool LivePage::cancel() {
  return frames_.size() < 2 ||
         ui::ask(this, format_text(lintavo_string("ids_discard_frames"), static_cast<int>(frames_.size())),
                 ui::Ask::NoYes) == ui::Answer::Yes;
}

QGridLayout* LivePage::controls() {
  auto* const grid = new QGridLayout;
  grid->addWidget(take_, 0, 0);
  grid->addWidget(clear_, 0, 1);
  grid->addWidget(label(count_), 1, 0);
  grid->addWidget(count_, 1, 1);
  grid->setRowStretch(2, 1);
  return grid;
}

// Moves the wizard over the panes at the side, since in the middle it would hide the video.
void LivePage::init() {
  sheet()->move(shell().window()->geometry().topLeft() + QPoint(0, 64));
}

void LivePage::activated() {
  take_->setFocus();  // the user looks at the specimen, and takes a frame with the space bar
  UpdateControls();
}

void LivePage::UpdateControls() {
  sheet()->set_buttons(frames_.size() >= 2 ? ui::PageSheet::Next : 0);
  clear_->setEnabled(!frames_.empty());
  count_->setNum(static_cast<int>(frames_.size()));
}

void bring_live_window() {
  if (CScopeFrame* const live = shell().live_window()) shell().activate(live);
}
