#include "app/capture/panel/resolution_group.h"

#include <QComboBox>
#include <algorithm>

namespace panel {
namespace {

constexpr Setting<int> kFormat{"CameraPreview", "eCapture", kFormatRgb};

IZentrixStillImage* stills_of(HZentrix camera) {
  auto* const stills = camera_face<IZentrixStillImage>(camera, kIidZentrixStillImage);
  return stills && stills->get_StillResolutionNumber() > 0 ? stills : nullptr;
}

}  // namespace

CCameraPreviewDlg::CCameraPreviewDlg()
    : CaptureGroup(kFormat), still_(add_list("snap_size", kStillLine, [this] { choose_still(); })) {
  setTabOrder(live_, still_);
  localise("IDD_CAMERAPREVIEW");
}

void CCameraPreviewDlg::Refresh() {
  chosen_still_ = -1;
  fill_sizes();
  fill_formats();
  enable();
}

void CCameraPreviewDlg::OnNotice(Notice notice) {
  if (notice == Notice::VideoSize) fill_sizes();
  enable();
}

void CCameraPreviewDlg::fill_sizes() {
  CaptureGroup::fill_sizes();
  const CameraContext& c = camera_context();
  const HZentrix camera = c.camera.zentrix;
  const auto live = dovrin_get_capability(c.handle);
  const QSize size = dovrin_video_size(c.handle), still_size = dovrin_stillimage_size(c.handle);
  auto* const camera_stills = stills_of(camera);
  has_stills_ = camera_stills || (c.kind == kSourceVideo && dovrin_has_stillimage(c.handle)) ||
                (c.kind == kSourceNetwork && !still_size.isEmpty());
  const auto stills = has_stills_ ? dovrin_get_stillimage_capability(c.handle) : live;
  single_still_ = camera && has_stills_ && stills.size() == 1 && live.size() > 1;
  live_twice_ = false;
  for (size_t i = 0; has_stills_ && camera && i < live.size(); ++i) {
    live_twice_ |= std::count(live.begin(), live.begin() + static_cast<ptrdiff_t>(i), live[i]) > 0;
  }

  fill_list(still_, single_still_ && size != still_size ? live : stills, has_stills_ ? still_size : size);
  if (!camera) return;
  uint32_t index = 0;
  if (single_still_) {
    still_->setCurrentIndex(chosen_still_ >= 0 && chosen_still_ < still_->count() ? chosen_still_ : 0);
  } else if (!has_stills_) {
    still_->setCurrentIndex(live_->currentIndex());
  } else if (succeeded(camera_stills->get_StillIndex(&index))) {
    still_->setCurrentIndex(static_cast<int>(index));
  }
}

void CCameraPreviewDlg::enable() {
  enable_capture();
  const CameraContext& c = camera_context();
  const bool video = c.mask & (kFlagRecording | kFlagBroadcasting);
  still_->setEnabled(formats_->isEnabled() && has_stills_ && (!video || c.kind == kSourceNative));
}

void CCameraPreviewDlg::choose_still() {
  const CameraContext& c = camera_context();
  const int index = still_->currentIndex();
  if (index < 0 || !has_stills_) return;
  if (single_still_) {
    chosen_still_ = index;
  } else if (c.kind == kSourceVideo) {
    live_host().set_resolution(still_->currentData().toUInt(), true);
  } else if (c.kind == kSourceNative) {
    live_host().set_resolution(static_cast<uint32_t>(index), true);
  }
  enable();
}

bool CCameraPreviewDlg::NeedsStillCapture() const {
  if (single_still_ && still_->currentIndex() > 0) return false;
  if (!single_still_ && live_twice_ && live_->currentIndex() != still_->currentIndex()) return true;
  const LiveGeometry& g = live_geometry();
  return !g.still.isEmpty() && g.still != g.video;
}

}  // namespace panel
