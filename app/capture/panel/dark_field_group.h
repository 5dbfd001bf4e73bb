// The group for dark-field correction. Every kind of source has this group. It captures the correction image, switches
// the correction on and off, and saves and loads the image.
#pragma once
#include "app/capture/panel/camera_group.h"

class QCheckBox;
namespace ui {
class NumberBox;
}

namespace panel {

class TriggerMachine;

class CCameraDfcDlg final : public CCameraBaseDlg {
 public:
  CCameraDfcDlg();

  void Refresh() override;
  void OnCameraFlags() override { Refresh(); }
  void OnNotice(Notice) override;
  void changed(P p) override {
    if (p == P::Binning) Refresh();  // another method of binning makes the correction image useless
  }
  // Shows how many of the `wanted` frames have been captured. `wanted` is 0 once the correction image is complete.
  void progress(unsigned done, unsigned wanted);

 private:
  // Returns the trigger machine if it must trigger each frame of a capture, or null if frames come without software
  // triggers.
  TriggerMachine* software_trigger() const;
  void OnCapture();
  void OnCaptureDone();
  void OnImport();
  void OnExport();

  QCheckBox* enable_;
  QPushButton *capture_, *import_, *export_;
  ui::NumberBox* quantity_;
  QLabel* status_;
};

}  // namespace panel
