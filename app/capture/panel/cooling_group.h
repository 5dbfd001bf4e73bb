// The group for cooler and fan of a camera of Zentrix.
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
  // Returns null if there is no camera, or if its model lacks one of the flags.
  HZentrix camera_with(uint32_t flags) const;
  void show_state();  // shows cooler and fan, since switching either may have switched the other
  void OnApplyTarget();

  QRadioButton *on_, *off_;
  QLineEdit* target_;
  QPushButton* apply_;
  QSlider* fan_;
  QString label_;  // the label of the target, without its unit
};

}  // namespace panel
