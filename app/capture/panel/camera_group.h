// The base class of the camera pane's groups. Main thread only.
#pragma once
#include "app/capture/live_host.h"
#include "app/capture/panel/camera_port.h"
#include "ui/form.h"

namespace panel {

class CCameraPane;

// Frames are saved, sent or awaited: a restart of the camera, or another form of its frames, would spoil the file or
// lose the still.
constexpr uint32_t kFramesAreTaken = kFlagRecording | kFlagBroadcasting | kFlagSnapPending;
constexpr uint32_t kTriggerActs = 1 << 16;  // beside CameraFlag: a trigger's action runs, which a restart would end
constexpr uint32_t kFormIsFixed = kFramesAreTaken | kTriggerActs;
constexpr uint32_t kDepthIsFixed = kFormIsFixed | kFlagDarkField;  // another size ends a dark field's capture
// The mask of camera_context(), and kTriggerActs.
inline uint32_t camera_busy() {
  return camera_context().mask | (camera_pane().trigger().state != TriggerState::Idle ? kTriggerActs : 0);
}

// A condition: the property has one of these values. It also holds while the value is not known.
struct When {
  P prop = P::None;     // None: always
  uint32_t values = 0;  // bit n: value n
};

// A group of the pane, made when it first shows, and kept. It hears of a camera from attach() to Detach(), also while
// the user hides it.
class CCameraBaseDlg : public ui::Form {
 public:
  CameraPort* port() const { return port_; }  // of the present source; null: none, or it was lost

  void attach(CameraPort* port) {
    port_ = port;
    Refresh();
  }
  // The camera is about to close: callbacks given to it are removed here. Comes to every group, attached or not.
  virtual void Detach() { port_ = nullptr; }
  virtual void Refresh() {}        // another camera, or none
  virtual void ReadBack() {}       // any of the camera's settings may have changed
  virtual void OnCameraFlags() {}  // the mask of camera_context() has changed, or there was a notice
  virtual void OnNotice(Notice) { OnCameraFlags(); }
  virtual void changed(P) {}             // by the camera, or in another group
  virtual void opened(bool /*open*/) {}  // or closed, or hidden; groups start closed

  virtual bool holds(const When&) const { return true; }  // with the values that it shows

  CCameraPane* pane = nullptr;
  std::function<void(P)> wrote = [](P) {};  // the pane tells the other groups

 protected:
  HZentrix native_camera() const { return port_ ? camera_context().camera.zentrix : nullptr; }

 private:
  CameraPort* port_ = nullptr;
};

}  // namespace panel
