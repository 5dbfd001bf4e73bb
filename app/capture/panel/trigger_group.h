// The first group of the pane for cameras with a trigger. To the controls of CaptureGroup it adds the exposure of video
// mode, and the trigger with its actions.
#pragma once
#include <QTimer>
#include <memory>
#include <optional>

#include "app/capture/panel/capture_group.h"
#include "app/capture/panel/trigger_machine.h"

class QRadioButton;
class QVBoxLayout;
namespace ui {
class NumberBox;
}

namespace panel {

class PropertyGroup;
class TimeBoxes;

class CCameraTriggerDlg final : public CaptureGroup {
 public:
  CCameraTriggerDlg();
  ~CCameraTriggerDlg() override;

  TriggerMachine& machine() { return machine_; }
  // Returns exposure time and gain for the next action of the trigger. Returns nothing if the camera doesn't accept the
  // typed time; then the user has been told.
  std::optional<TriggerMachine::Shot> shot();
  void put_gain();  // writes the gain for the next action to the camera now, before that action starts

  void Detach() override;
  void Refresh() override;
  void ReadBack() override;
  void OnCameraFlags() override;
  void OnNotice(Notice) override;
  void changed(P) override;
  bool holds(const When&) const override;

 private:
  class ExposurePort;
  void make_trigger_controls(QVBoxLayout&);
  void read_time_range();
  void UpdateModeControls();
  void StoreModeExposures();

  void choose_mode(bool trigger);
  void choose_source();
  void toggle(TriggerState action);
  void sequence();
  void record() override;

  TriggerMachine machine_;
  std::unique_ptr<ExposurePort> exposure_port_;
  QTimer watchdog_;

  PropertyGroup* exposure_;
  QRadioButton *video_mode_, *trigger_mode_;
  QComboBox* source_;
  TimeBoxes* time_;
  QPushButton *single_, *loop_, *sequence_, *options_;
  ui::NumberBox* count_;
};

}  // namespace panel
