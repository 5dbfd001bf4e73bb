// The camera pane: the cameras to choose from, and the settings of the present one in groups.
#pragma once
#include <QTimer>
#include <array>
#include <map>
#include <set>

#include "app/capture/live_host.h"
#include "app/capture/panel/group_table.h"
#include "app/capture/panel/task_pane.h"

namespace panel {

class CCameraTriggerDlg;

class CCameraPane final : public TaskPane, public PaneHost {
  Q_OBJECT
 public:
  CCameraPane();
  ~CCameraPane() override;

  void RebuildGroups();  // for another type of device, or another choice of the user: all but the first are closed
  void ReadBack();       // settings were loaded into the camera: live window and groups follow
  CCameraTriggerDlg* trigger_group() const;  // null: the device type has none

  // PaneHost
  void Detach() override;
  void SetCamera() override;
  void OnCameraFlags() override;
  void OnNotice(Notice) override;
  void OnNetParamChanged(int id) override;
  void OnCameraEvent(uint32_t event) override;
  void RefreshDeviceList() override;
  DovrinFormat GetCaptureFormat() const override;
  bool NeedsStillCapture() const override;
  TriggerStatus trigger() const override;
  void OnFrameArrived(bool arrived) override;
  void OnDarkFieldProgress(unsigned done, unsigned wanted) override;

 protected:
  void contextMenuEvent(QContextMenuEvent*) override;

 private:
  struct Placed {
    const GroupSpec* spec;
    CCameraBaseDlg* group;
    Section* section;
  };
  CCameraBaseDlg* group_of(const GroupSpec&);
  void place_groups();
  void attach_groups();
  template <class G>
  G* attached() const;
  void changed(P, const CCameraBaseDlg* by);
  // Groups hear whether they are open, and the rectangles over the live picture follow them.
  void SyncGroupStates(bool all = false);
  void collapse_all(bool);
  void SaveCollapseStates();

  DeviceType type_;
  std::unique_ptr<CameraPort> port_;
  QTimer poll_;
  std::map<const GroupSpec*, CCameraBaseDlg*> groups_;  // made when they first show, then kept
  std::vector<Placed> placed_;
  std::vector<CCameraBaseDlg*> attached_;   // have shown with the present camera; what runs in them goes on when hidden
  std::set<CCameraBaseDlg*> open_;          // as they were told
  std::array<bool, kCameraRects> rects_{};  // as the live window was told
  QWidget* devices_;
};

}  // namespace panel
