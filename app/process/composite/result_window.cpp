#include "app/process/composite/result_window.h"

#include <utility>

CScopeView* CompositeResult::show(PackedDib composite, const ImageScale& scale) {
  if (view_ && !view_->may_edit()) release();  // a count keeps the picture that it is of
  if (!view_) {
    view_ = shell().open_image({.image = std::move(composite),
                                .info = {.coarse = static_cast<float>(scale.coarse)},
                                .calibration = scale.calibration});
    if (view_) view_->set_locked(true);
    scale_ = scale;
    return view_;
  }
  view_->ReplaceImage(std::move(composite), {});
  view_->image_restored();                      // even if the user had cropped or scaled the last one
  if (std::exchange(scale_, scale) != scale) {  // else it may be the user's own
    CaptureInfo info = view_->info();
    info.coarse = static_cast<float>(scale.coarse);
    view_->set_info(std::move(info));
    view_->set_calibration(scale.calibration);
    view_->end_step();
  }
  return nullptr;
}

void CompositeResult::release() {
  if (view_) view_->set_locked(false);
  view_ = nullptr;
}
