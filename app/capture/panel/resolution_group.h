// The first group of sources without a trigger: beside what all have, the size of snaps.
#pragma once
#include "app/capture/panel/capture_group.h"

namespace panel {

class CCameraPreviewDlg final : public CaptureGroup {
 public:
  CCameraPreviewDlg();

  void Refresh() override;
  void OnCameraFlags() override { enable(); }
  void OnNotice(Notice) override;
  bool NeedsStillCapture() const override;

 private:
  void fill_sizes() override;
  void enable();
  void choose_still();

  QComboBox* const still_;
  bool has_stills_ = false;  // the source has still sizes of its own
  // A camera with one still size and several live ones: the first entry takes that still, the others a live frame.
  bool single_still_ = false;
  int chosen_still_ = -1;    // then: the entry that the user chose, kept while the live size changes
  bool live_twice_ = false;  // the model has one live size twice
};

}  // namespace panel
