#include "app/process/composite/result_window.h"

CompositeResult::CompositeResult(const CScopeView& source)
    : coarse_(static_cast<float>(source.info().coarseness())),
      calibration_(source.calibration()),
      resolution_(source.image().resolution()) {}

CScopeView* CompositeResult::show(PackedDib composite) {
  composite.set_resolution(resolution_);
  if (view_ && !view_->may_edit()) release();  // a count keeps the picture that it is of
  if (!view_) {
    view_ =
        shell().open_image({.image = std::move(composite), .info = {.coarse = coarse_}, .calibration = calibration_});
    if (view_) view_->set_locked(true);
    return view_;
  }
  view_->ReplaceImage(std::move(composite), {});
  view_->image_restored();  // even if the user had cropped or scaled the last one
  return nullptr;
}

void CompositeResult::release() {
  if (view_) view_->set_locked(false);
  view_ = nullptr;
}
