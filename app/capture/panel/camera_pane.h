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

  // Shows the groups that this type of device has and the user hasn't hidden. Collapses all of them except the group
  // Resolution.
  void RebuildGroups();
  void ReadBack();  // call this after loading settings into the camera: updates the live window and the groups
  CCameraTriggerDlg* trigger_group() const;  // returns null if this type of device has no trigger group

  // These functions belong to PaneHost, through which the live window uses the pane.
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
  // Tells each group whether it is open. Also shows the rectangles that belong to open groups over the live picture,
  // such as the measuring area of the white balance. With `all` the live window is told about every rectangle,
  // otherwise only about those that appear or vanish.
  void SyncGroupStates(bool all = false);
  void collapse_all(bool);
  void SaveCollapseStates();

  DeviceType type_;
  std::unique_ptr<CameraPort> port_;
  QTimer poll_;
  std::map<const GroupSpec*, CCameraBaseDlg*> groups_;  // all groups that were shown so far; they are kept
  std::vector<Placed> placed_;
  // The groups that are attached to the present camera. A group is attached when it is first shown, and stays attached
  // while it is hidden.
  std::vector<CCameraBaseDlg*> attached_;
  std::set<CCameraBaseDlg*> open_;          // the groups that are neither collapsed nor hidden
  std::array<bool, kCameraRects> rects_{};  // for each CameraRect, whether the live window was told to show it
  QWidget* devices_;
};

}  // namespace panel
