// Shows in the image window what a dialog's values do to the picture, while the dialog goes on taking input. The work
// is done on a thread, one run at a time; while it lasts, a newer request takes the place of one that still waits.
//
//   ImageEdit edit(view);                                     // the command's: outlives the dialog
//   preview_.show([=](PackedDib& image) { return dib_gamma(image, gamma); });
//   if (preview_.finish() > 0) QDialog::accept();             // the window now shows exactly the last request
#pragma once
#include <functional>
#include <thread>

#include "app/imagewin/image_edit.h"
#include "ui/message_target.h"

class QDialog;

class LivePreview : ui::MessageTarget {
 public:
  // Runs on another thread: it must hold all that it needs as values. 0 or less: it could not be done.
  using Change = std::function<int(PackedDib&)>;

  explicit LivePreview(ImageEdit& edit) : edit_(edit) {}
  ~LivePreview() override;  // waits for the run under way; the picture stays as it is

  void show(Change);  // always from the picture before the command; returns at once
  int finish();       // waits until the window shows the last request: its result, 0 without any

 private:
  void start();
  void take();  // the run's result into the window, when it has ended
  void on_message(platform::Message&) override;

  ImageEdit& edit_;
  Change waiting_;
  struct Run {
    Change change;
    PackedDib image;
    int result = 0;
  } run_;  // the thread's while it runs
  std::thread thread_;
  uintptr_t number_ = 0;  // of the run; finish() may have taken one whose message still comes
  int result_ = 0;
};

// Before a dialog with a preview shows: into the lower right corner of the view, where it covers the least of interest.
void place_beside_picture(QDialog&, const CScopeView&);
