// The first group of the pane for sources without a trigger. To the controls of CaptureGroup it adds the size of snaps.
#pragma once
#include "app/capture/panel/capture_group.h"

namespace panel {

class CCameraPreviewDlg final : public CaptureGroup {
 public:
  CCameraPreviewDlg();

  void Refresh() override;
  void OnCameraFlags() override { enable(); }
  void OnNotice(Notice) override;
  bool NeedsStillCapture() const override { return sizes_.needs_still; }

 private:
  void fill_sizes() override;
  void enable();

  QComboBox* const still_;
};

}  // namespace panel
