// The part of the camera pane that saves and loads parameter groups. A parameter group is a named set of all settings
// of a Zentrix camera. The camera's library keeps these sets for each model.
#pragma once
#include "app/capture/panel/camera_group.h"

class QComboBox;

namespace panel {

class CCameraPgtDlg final : public CCameraBaseDlg {
 public:
  CCameraPgtDlg();
  void Refresh() override { fill(0); }
  void OnCameraFlags() override { enable(); }

 private:
  // Returns null without a camera; call this function again after each dialog, since the camera may be gone.
  IZentrixPgt* groups() const;
  std::vector<PgtRecord> records() const;
  std::u16string product() const;
  void fill(int selected);
  void enable();
  void save();
  void overwrite();
  void load();
  void manage();

  QComboBox* names_;
  QPushButton *save_, *load_, *overwrite_, *manage_;
};

}  // namespace panel
