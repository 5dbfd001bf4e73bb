// The camera pane's first group when the source has no trigger. It adds a list for the size of snaps to the controls of
// CaptureGroup.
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
