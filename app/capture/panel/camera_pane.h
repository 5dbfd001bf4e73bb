// The camera pane, dock 21: the cameras to choose from, and the settings of the present one in groups.
#pragma once
#include <array>
#include <map>

#include "app/capture/live_host.h"
#include "app/capture/panel/group_table.h"
#include "app/capture/panel/task_pane.h"

namespace panel {

class CCameraPane final : public TaskPane, public PaneHost {
  Q_OBJECT
 public:
  CCameraPane();
  ~CCameraPane() override;

  int device_type() const { return type_; }
  void RebuildGroups();  // also after the user chose which ones show

  // PaneHost
  void Detach() override;
  void SetCamera() override;
  void OnCameraFlags(bool on, uint32_t bit) override;
  void OnNetParamChanged(int id, int value) override;
  void OnCameraEvent(uint32_t event) override;
  void RefreshDeviceList() override;
  DovrinFormat GetCaptureFormat() const override;
  bool NeedsStillCapture() const override;

 protected:
  void contextMenuEvent(QContextMenuEvent*) override;

 private:
  struct Placed {
    const GroupSpec* spec;
    CCameraBaseDlg* group;
    Section* section;
  };
  CCameraBaseDlg* group_of(const GroupSpec&);
  const class CCameraPreviewDlg* preview() const;
  void changed(P, const CCameraBaseDlg* by);
  // Rectangles over the live picture follow the groups that are open.
  void SyncGroupStates(bool all = false);
  void collapse_all(bool);
  void RestoreCollapseStates();
  void groups_opened();  // or closed: keeps it for the next time

  int type_;
  std::unique_ptr<CameraPort> port_;
  std::map<const GroupSpec*, CCameraBaseDlg*> groups_;  // made when they first show, then kept
  std::vector<Placed> placed_;
  std::array<bool, 4> rects_{};  // as the live window was told
  QWidget* devices_;
};

}  // namespace panel
