// The camera pane: a list of cameras, and groups with the settings of the present camera.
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

  void RebuildGroups();  // called for another type of device or choice of groups; closes all groups except the first
  void ReadBack();       // call this after loading settings into the camera: updates the live window and the groups
  CCameraTriggerDlg* trigger_group() const;  // returns null if the type of device has none

  // The functions of PaneHost.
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
  // Tells each group whether it is open, and shows the rectangles of the open groups over the live picture. With `all`
  // the live window is told about every rectangle, and not only about changes.
  void SyncGroupStates(bool all = false);
  void collapse_all(bool);
  void SaveCollapseStates();

  DeviceType type_;
  std::unique_ptr<CameraPort> port_;
  QTimer poll_;
  std::map<const GroupSpec*, CCameraBaseDlg*> groups_;  // groups are made when they are first shown, and then kept
  std::vector<Placed> placed_;
  // The groups that were shown with the present camera; they still work if they are hidden now.
  std::vector<CCameraBaseDlg*> attached_;
  std::set<CCameraBaseDlg*> open_;          // the groups that were told that they are open
  std::array<bool, kCameraRects> rects_{};  // the rectangles that the live window was told to show
  QWidget* devices_;
};

}  // namespace panel
