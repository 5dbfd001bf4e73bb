// The group for the cooler and the fan of a camera of Zentrix.
#pragma once
#include "app/capture/panel/camera_group.h"

class QLineEdit;
class QRadioButton;
class QSlider;

namespace panel {

class CCameraCoolDlg final : public CCameraBaseDlg {
 public:
  CCameraCoolDlg();

  void Refresh() override;
  void ReadBack() override { Refresh(); }

 private:
  void UpdateTemperatureUnit();
  // Returns null if there is no camera, or if its model lacks one of these flags.
  HZentrix camera_with(uint32_t flags) const;
  void show_state();  // shows the state of both cooler and fan, since switching one may switch the other
  void OnApplyTarget();

  QRadioButton *on_, *off_;
  QLineEdit* target_;
  QPushButton* apply_;
  QSlider* fan_;
  QString label_;  // label of the target temperature, without the unit
};

}  // namespace panel
