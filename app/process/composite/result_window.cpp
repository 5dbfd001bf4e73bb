#include "app/process/composite/result_window.h"

#include <utility>

#include "lintavo/lintavo.h"

CScopeView* CompositeResult::show(PackedDib composite) {
  // If the user counts objects in the window, its picture must stay, so the composite gets another window.
  if (view_ && !view_->may_edit()) release();
  ImageFile made = made_of(std::move(composite), {&source_, 1});
  if (!view_) {
    view_ = shell().open_image(std::move(made));
    if (!view_) return nullptr;
    view_->set_locked(true);
    shown_ = view_->image();
    return view_;
  }
  // If the user has edited the last picture, an undo entry keeps the edited version.
  const bool changed = !view_->image().shares_with(shown_);
  view_->ReplaceImage(made.image, changed ? lintavo_string("IDD_COLOR_COMPOSITE") : QString());
  shown_ = std::move(made.image);
  // If the last picture was cropped or scaled, its shapes and its calibration are adapted to the new picture.
  view_->image_restored();
  return nullptr;
}

void CompositeResult::release() {
  if (view_) view_->set_locked(false);
  view_ = nullptr;
}
