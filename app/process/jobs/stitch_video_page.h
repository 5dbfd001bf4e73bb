// The stitch wizard's first page for live video: the user moves the specimen and snaps frame after frame.
#pragma once
#include "app/process/jobs/image_sources.h"
#include "ui/page_sheet.h"

class QListWidget;

class CStitchvideoPage : public ui::SheetPage {
 public:
  explicit CStitchvideoPage(ImageList& frames);  // they outlive it, and there may be some already

  void activated() override { UpdateControls(); }
  bool leave() override { return frames_.size() >= 2; }

 private:
  bool eventFilter(QObject*, QEvent*) override;
  void OnSnap();
  void show_frame(const PackedDib&);
  void UpdateControls();

  ImageList& frames_;
  QListWidget* list_;  // CStitchlistBox
  QPushButton* reset_;
  QLabel* count_;
};
