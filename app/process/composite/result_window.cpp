#include "app/process/composite/result_window.h"

#include "app/imagewin/save_image.h"
#include "lintavo/lintavo.h"

CScopeView* CompositeResult::show(NewImage composite, const char* save_note) {
  const std::pair scale(composite.calibration, composite.info.coarse);
  const bool other = std::exchange(scale_, scale) != scale;  // else it may be the user's own
  if (view_ && !view_->may_edit()) release();                // a count keeps the picture that it is of
  const QVariant note = save_note ? lintavo_string(save_note) : QVariant();
  if (!view_) {
    view_ = shell().open_image(std::move(composite));
    if (!view_) return nullptr;
    view_->set_locked(true);
    view_->setProperty(kSaveNote, note);
    shown_ = view_->image();
    return view_;
  }
  view_->setProperty(kSaveNote, note);
  // What the user has made of the last one can be had back.
  const bool changed = !view_->image().shares_with(shown_);
  view_->ReplaceImage(composite.image, changed ? lintavo_string("IDD_COLOR_COMPOSITE") : QString());
  shown_ = std::move(composite.image);
  view_->image_restored();  // even if the user had cropped or scaled the last one
  if (other) {
    CaptureInfo info = view_->info();
    info.coarse = scale.second;
    view_->set_info(std::move(info));
    view_->set_calibration(scale.first);
    view_->end_step();
  }
  return nullptr;
}

void CompositeResult::release() {
  if (view_) view_->set_locked(false);
  view_ = nullptr;
}
