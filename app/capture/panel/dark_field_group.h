// Dark-field correction, of every kind of source: captures the correction image, switches it, keeps it in files.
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
    if (p == P::Binning) Refresh();  // another method: the correction image is gone
  }
  void progress(unsigned done, unsigned wanted);  // wanted 0: complete

 private:
  TriggerMachine* software_trigger() const;  // null: frames come by themselves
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
