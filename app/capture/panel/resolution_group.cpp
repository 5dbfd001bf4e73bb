#include "app/capture/panel/resolution_group.h"

#include <QComboBox>

namespace panel {
namespace {

constexpr Setting<int> kFormat{"CameraPreview", "eCapture", kFormatRgb};

}  // namespace

CCameraPreviewDlg::CCameraPreviewDlg()
    : CaptureGroup(kFormat), still_(add_list("snap_size", kStillLine, [this] { choose_size(still_, true); })) {
  setTabOrder(live_, still_);
  localise("IDD_CAMERAPREVIEW");
}

void CCameraPreviewDlg::Refresh() {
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
  fill_list(still_, sizes_.still, sizes_.still_index);
}

void CCameraPreviewDlg::enable() {
  enable_capture();
  const bool video = camera_context().mask & (kFlagRecording | kFlagBroadcasting);
  still_->setEnabled(snap_->isEnabled() && sizes_.own_stills && (sizes_.stills_in_video || !video));
}

}  // namespace panel
