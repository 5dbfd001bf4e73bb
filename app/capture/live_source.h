// The source of a live window, and the form of its picture: what the jobs of the window know of it (Snaps, Series,
// Recordings, LiveStatus), and the one place that changes it. Opened, told of its messages and closed by LiveRun.
#pragma once
#include <QString>
#include <QTransform>
#include <functional>

#include "app/capture/live_host.h"
#include "morvessa/morvessa.h"

class CScopeView;
class CameraRects;

constexpr uint32_t UM_CAMERA_CALLBACK = 2136;  // a camera of Zentrix had an error: hand `w` to recover()

// A picture of a source, and what is true of it, whatever was changed since.
struct LiveFrame {
  PackedDib image;  // null: there is none
  CaptureInfo info;
  double calibration = 0;  // pixels per metre; 0: none
  QRect area;              // the part of the source's picture that it shows
};

// A message box, once the present handler has returned: the window may be closing.
void tell_later(const QString& text);

class LiveSource {
 public:
  explicit LiveSource(CScopeView& view) : view_(view) {}

  CScopeView& view() const { return view_; }
  const DovrinDeviceInfo& info() const { return info_; }
  DovrinHandle handle() const { return handle_; }  // 0: none
  const DovrinInterface& camera() const { return camera_; }
  const LiveGeometry& geometry() const { return geometry_; }
  bool running() const;                                        // or paused
  bool lost() const { return handle_ && (lost_ || silent_); }  // no frame comes any more, perhaps for a while
  QString name() const;       // as the user reads it: tells when no frame comes any more
  void tell_if_lost() const;  // for whoever takes its picture: it is an old one

  // The frame that is shown, or the still that UM_STILL_READY announced. selected: only that part of it, but for raw
  // ones.
  LiveFrame grab(DovrinFormat, bool still = false, bool selected = true) const;
  QString why_none(DovrinFormat, bool still = false) const;  // when that has no picture
  QRectF live_in_still() const;  // a still is the whole sensor, whatever region the live picture shows

  // ---- Its state

  void choose(const DovrinDeviceInfo& info) { info_ = info; }
  // Opens and starts the chosen one, and gives it to the camera pane. E_NOINTERFACE: the library has no source for it.
  // After a failure close it, too.
  HRESULT open(platform::WindowId messages);
  void close();  // the pane lets go of the camera first, while it is still open
  void recover(int error);
  void resume();  // a film at its end begins again
  void frame_came();
  bool lose();            // false: it was lost already, or can't be
  bool notice_silence();  // true: name() has changed

  // ---- The form of its picture

  void read_sizes();  // once it runs
  void OnVideoSizeChanged();
  void put_magnification();                     // the objective in use is another one
  std::optional<double> can_calibrate() const;  // see ViewPart
  // Or turned. A paused picture stays as it is until it goes on, that of a trigger until the next frame comes.
  void flipped(bool frame_came = false);
  void set_resolution(uint32_t size, bool still);
  void SetRotation(int degrees);
  void SetBinning(int value);
  void ApplyRoi(bool apply);

 private:
  void attach(platform::WindowId messages);
  void show_calibration();
  void read_frame();
  void read_turn();
  bool turns() const;  // since the picture that is shown
  void lay_out(bool fit);
  void change_geometry(const std::function<void()>& change);
  void keep_places();
  CameraRects& rects() const;

  CScopeView& view_;
  DovrinDeviceInfo info_;
  DovrinHandle handle_ = 0;
  DovrinInterface camera_;
  QString title_;
  LiveGeometry geometry_;
  LiveGeometry measured_;  // as the measurements of now lie, also with the camera before
  bool lost_ = false;
  bool silent_ = false;      // no frame comes, and the camera has gone from the list: it may come back
  uint64_t last_frame_ = 0;  // ms
};
