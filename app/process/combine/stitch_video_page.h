// The stitch wizard's page for live video, with a list of the frames.
#pragma once
#include "app/process/combine/live_page.h"

class QListWidget;

class CStitchvideoPage : public LivePage {
 public:
  explicit CStitchvideoPage(ImageList& frames);

 private:
  void add_frame(ImageListEntry) override;
  void clear_frames() override;
  bool eventFilter(QObject*, QEvent*) override;
  void show_frame(const PackedDib&);

  QListWidget* list_;
};
