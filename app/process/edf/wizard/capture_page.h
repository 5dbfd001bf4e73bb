// The EDF wizard's first page for live video: the user turns the focus and captures frame after frame.
#pragma once
#include "app/process/jobs/image_sources.h"
#include "ui/page_sheet.h"

class CEDFPage : public ui::SheetPage {
 public:
  explicit CEDFPage(ImageList& frames);  // they outlive it, and there may be some already

  void activated() override { show_count(); }
  bool leave() override { return frames_.size() >= 2; }

 private:
  void capture();
  void show_count();

  ImageList& frames_;
  QLabel* count_;
  QPushButton* clear_;
};
