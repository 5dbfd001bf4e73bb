// The interfaces between a live window and the camera pane. Each may be missing: then one that does nothing answers, so
// neither asks whether the other is there. Main thread only.
#pragma once
#include <QString>
#include <cstdint>
#include <vector>

#include "app/capture/live_geometry.h"
#include "dovrin/dovrin.h"

// ---- The current source

enum CameraFlag : uint32_t {  // of the camera-state mask
  kFlagRecording = 1,
  kFlagSnapPending = 2,
  kFlagTimeLapse = 4,
  kFlagBatch = 8,  // of recordings, also in the pauses between them
  kFlagBroadcasting = 16,
  kFlagDarkField = 32,  // a dark-field capture runs
};
enum class Notice {
  VideoSize,     // the live picture has another size: lists and values may have changed with it
  SourceDialog,  // a dialog of the source was closed
  LiveClosed,
  Trigger,     // the trigger group changed its settings
  SourceLost,  // no frame will come any more; the source stays open until its window closes
};
enum DeviceFamily { kFamilyNone, kFamilyFbs, kFamilyNxp };  // of a video device with settings of its own

struct CameraContext {
  SourceKind kind = kSourceNone;
  DovrinHandle handle = 0;
  DovrinInterface camera;    // at most one: a camera of Zentrix, of Quorlan, or the controls of a video device
  std::string name, serial;  // as files have them
  DeviceFamily feature = kFamilyNone;
  bool colour = true;     // false: a monochrome camera of Zentrix
  ZentrixModel model{};   // of a camera of Zentrix, else all zero
  QuorlanInst network{};  // of a camera of Quorlan, else all zero
  uint32_t mask = 0;      // of CameraFlag
};
const CameraContext& camera_context();  // the one of the live window; kind 0: none

// More of a camera of Zentrix: another interface of it, or null.
template <class Interface>
Interface* camera_face(HZentrix camera, const Guid& iid) {
  void* found = nullptr;
  return camera && succeeded(camera->QueryInterface(iid, &found)) ? static_cast<Interface*>(found) : nullptr;
}

// Another source, or none. The pane first lets go of the old camera, which is still open then.
void AttachCamera(const CameraContext&);
// Changes the mask, and tells the pane and the live window. Nothing when it is so already.
void SetCameraFlag(bool on, CameraFlag);
// By a still that is awaited, a time-lapse or a batch: one at a time. A recording of its own may run beside each.
bool camera_is_taken();
void tell_camera(Notice);  // the pane, then the listeners

// For as long as it lives it hears what the camera pane does, after the pane. It makes and ends no listener in a call.
class CameraListener {
 public:
  CameraListener();
  virtual ~CameraListener();
  CameraListener(const CameraListener&) = delete;
  CameraListener& operator=(const CameraListener&) = delete;
  virtual void Detach() {}
  virtual void SetCamera() {}
  virtual void OnNotice(Notice) {}
};

// ---- The pane as the live window sees it

enum class TriggerState { Idle, Single, Loop, Recording, Sequence, Armed };  // Armed: for an external trigger
struct TriggerStatus {
  TriggerMode mode = TriggerMode::Video;
  TriggerState state = TriggerState::Idle;
  unsigned frames = 0, total = 0;  // of a sequence
  bool saves() const { return state == TriggerState::Sequence || state == TriggerState::Armed; }
};

class PaneHost {
 public:
  virtual ~PaneHost() = default;
  virtual void Detach() {}     // the camera of camera_context() is about to close: remove callbacks, forget pointers
  virtual void SetCamera() {}  // camera_context() is another one. Sizes may be unknown until Notice::VideoSize
  virtual void OnCameraFlags() {}  // the mask of camera_context() has changed
  virtual void OnNotice(Notice) {}
  virtual void OnNetParamChanged(int /*id*/) {}             // of a network camera, by whoever changed it
  virtual void OnCameraEvent(uint32_t /*ZentrixEvent*/) {}  // of a camera of Zentrix
  virtual void RefreshDeviceList() {}                       // device_list() has changed

  // The format of snaps, as chosen in the group that the present device type shows.
  virtual DovrinFormat GetCaptureFormat() const { return kFormatRgb; }
  // A snap needs a still of its own, because the chosen size is not the live one. False while the trigger group shows.
  virtual bool NeedsStillCapture() const { return false; }

  virtual TriggerStatus trigger() const { return {}; }
  // For each frame in a trigger mode, and for each one of an nxp device. arrived false: it was lost, trigger again.
  virtual void OnFrameArrived(bool /*arrived*/) {}
  // UM_TRIGGER_PROGRESS: so many frames of a dark field are taken. wanted 0: it is complete.
  virtual void OnDarkFieldProgress(unsigned /*done*/, unsigned /*wanted*/) {}
};
PaneHost& camera_pane();
void set_camera_pane(PaneHost*);  // by the pane itself, null when it goes

// ---- The live window as the pane sees it. What changes the form of the stream takes up to a second or two and shows
// the wait cursor itself; Notice::VideoSize and new values of camera_context() come in the same call or soon after.
// Capture and record are commands: shell().run_command(Cmd::CaptureImage), (Cmd::Record).

enum class CameraRect { Exposure, WhiteBalance, Roi, BlackBalance };  // over the live picture
constexpr size_t kCameraRects = 4;

class LiveHost {
 public:
  virtual ~LiveHost() = default;
  // Whoever changes the exposure says so, for the countdown of long ones. 0: none runs.
  virtual void exposure_changed(uint32_t /*microseconds*/) {}
  virtual void flipped() {}  // the picture was mirrored or turned, or may have been
  virtual void show_rect(CameraRect, bool /*on*/) {}
  virtual void stack_ends() {}             // the live stack grows no more, but still shows
  virtual void ToggleRecord() {}           // kFlagRecording says what came of it
  virtual void UpdateFrameRateStatus() {}  // it tells of the trigger too
  virtual void resume() {}                 // before frames are asked for: ends a pause, but not that of a recording
  virtual void OnCameraFlags() {}          // the mask of camera_context() has changed
  // size: an index for a camera, height << 16 | width for a video device.
  virtual void set_resolution(uint32_t /*size*/, bool /*still*/) {}
  virtual void SetRotation(int /*degrees*/) {}
  virtual void SetBinning(int /*value*/) {}  // as ZENTRIX_OPTION_BINNING
  virtual void ApplyRoi(bool /*apply*/) {}   // the rectangle drawn over the picture, or the whole picture again
  virtual const LiveGeometry& geometry() const;
};
LiveHost& live_host();                // of the current live window
const LiveGeometry& live_geometry();  // of its picture
void set_live_host(LiveHost*);        // by the window itself, and by tests

// ---- Cameras to choose from

const std::vector<DovrinDeviceInfo>& device_list();
void refresh_device_list();        // asks the capture library and tells the pane
void choose_device(size_t index);  // a device task of the pane: opens it, or brings the window of a running one forward
