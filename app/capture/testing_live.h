// For tests of a whole live window, with its real classes and the real capture library. Only the camera is a fake one.
#pragma once
#include <gtest/gtest.h>

#include <QDir>
#include <QTemporaryDir>
#include <QTimer>

#include "app/base/app_state.h"
#include "app/base/magn.h"
#include "app/base/setting_keys.h"
#include "app/capture/camera_rects.h"
#include "app/capture/devices.h"
#include "app/capture/live_run.h"
#include "app/capture/module.h"
#include "app/imagewin/testing_shell.h"
#include "dovrin/testing_camera.h"
#include "platform/testing/wait.h"
#include "ui/ask.h"
#include "ui/testing_ui.h"

namespace capture {

using ui::control;
constexpr int kWidth = 640, kHeight = 480;

// A fake camera with a region of interest and measuring rectangles. The camera doesn't check whether they lie inside
// its frame.
struct Camera : FakeCamera {
  explicit Camera(FakeCameraOptions options) : FakeCamera(std::move(options)) {}
  HRESULT put_Roi(int x, int y, int width, int height) override {
    if (roi_step == 0) return E_INVALIDARG;
    roi = {x, y, width - width % roi_step, height};
    return S_OK;
  }
  HRESULT get_Roi(int* x, int* y, int* width, int* height) override {
    if (roi.isEmpty()) return *x = *y = 0, get_Size(width, height);
    *x = roi.x(), *y = roi.y(), *width = roi.width(), *height = roi.height();
    return S_OK;
  }
  // Sets the picture's size, and ends the region of interest. The two measuring rectangles stay on the same part of the
  // scene.
  HRESULT put_eSize(uint32_t size) override {
    int before = 0, now = 0, height = 0;
    get_Size(&before, &height);
    if (const HRESULT refused = FakeCamera::put_eSize(size); failed(refused)) return refused;
    get_Size(&now, &height);
    roi = {};
    for (PictureRect* const r : {&white, &exposure})
      *r = {r->left * now / before, r->top * now / before, r->right * now / before, r->bottom * now / before};
    return S_OK;
  }
  HRESULT put_AWBAuxRect(const PictureRect* r) override { return white = *r, S_OK; }
  HRESULT get_AWBAuxRect(PictureRect* r) override { return *r = white, S_OK; }
  HRESULT put_AEAuxRect(const PictureRect* r) override { return exposure = *r, S_OK; }
  HRESULT get_AEAuxRect(PictureRect* r) override { return *r = exposure, S_OK; }
  HRESULT get_Field() override { return 1; }
  HRESULT get_Temperature(int16_t* tenths) override {
    return thermometer ? FakeCamera::get_Temperature(tenths) : E_NOTIMPL;
  }
  HRESULT get_FrameInfo(ZentrixFrameInfo* info) override {
    FakeCamera::get_FrameInfo(info);
    if (cuts_out) info->numerator = info->denominator = 1;
    return S_OK;
  }
  HRESULT get_Model(const ZentrixModel** model) override {
    FakeCamera::get_Model(model);
    named_ = **model;
    if (name) named_.name = name;
    *model = &named_;
    return S_OK;
  }
  const char16_t* name = nullptr;  // if not null, replaces the name of the model
  bool thermometer = true;
  bool cuts_out = false;  // whether smaller sizes show only the middle of the picture, and aren't binned
  QRect roi;
  int roi_step = 1;  // the region's width is a multiple of this; at 0 the camera refuses regions
  PictureRect white{100, 100, 200, 200}, exposure{300, 200, 400, 300};

 private:
  ZentrixModel named_;
};

struct Pane : PaneHost {
  Pane() { set_camera_pane(this); }
  ~Pane() override { set_camera_pane(nullptr); }
  void SetCamera() override { kinds.push_back(camera_context().kind); }
  void Detach() override {
    detached_open &= !camera_context().handle || dovrin_get_interface(camera_context().handle).zentrix;
  }
  DovrinFormat GetCaptureFormat() const override { return format; }
  bool NeedsStillCapture() const override { return still; }
  TriggerStatus trigger() const override { return trigger_; }
  void OnFrameArrived(bool arrived) override { arrivals += arrived; }
  void OnCameraEvent(uint32_t event) override { events.push_back(event); }
  std::vector<SourceKind> kinds;
  std::vector<uint32_t> events;
  DovrinFormat format = kFormatRgb;
  TriggerStatus trigger_;
  bool still = false, detached_open = true;
  int arrivals = 0;
};

// Stands in for the layers that contain the measurements over a picture.
struct Layers : ViewPart, DrawnLayers {
  void image_changed(const ImageChange& change) override { point = change.moved.map(point); }
  std::vector<uint8_t> save(QPoint) const override {
    return drawn ? std::vector<uint8_t>{1, 2, 3} : std::vector<uint8_t>();
  }
  Loaded load(std::span<const uint8_t> block) override {
    loaded = block.size() == 3;
    return loaded ? Loaded::Yes : Loaded::Damaged;
  }
  std::vector<QStringList> print_rows() const override { return {}; }
  bool takes_edit_commands() const override { return false; }
  QPointF point{200, 200};
  bool drawn = false, loaded = false;
};

inline std::vector<std::unique_ptr<ViewPart>> make_parts(ViewHost& host, Where kind) {
  auto parts = capture_module().parts(host, kind);
  parts.push_back(std::make_unique<Layers>());
  return parts;
}

struct Devices {
  Devices() {
    start_devices();
    marker_fini();  // the markers of the previous test must not stay
    dovrin_install(FakeCamera::api());
  }
  ~Devices() { stop_devices(); }
};

struct LiveWindow : testing::Test {
  explicit LiveWindow(FakeCameraOptions options = {.sizes = {{kWidth, kHeight}, {kWidth / 2, kHeight / 2}},
                                                   .stills = {{kWidth * 2, kHeight * 2}}})
      : camera(std::move(options)), shell(make_parts) {
    g_astro_mode = true;  // in this mode names are automatic, and no dialogs open
    forget_settings();
    app().image_counter = app().record_counter = 0;
    for (const auto& folder : {kRecordFolder, kAstroFolder, kAutoFolder}) folder.write(place.path());
    for (const auto& subdir : {kRecordSubdir, kAstroSubdir}) subdir.write(SubFolder::None);
    kNameFormat.write(NameFormat::Number);
  }
  ~LiveWindow() override {
    settle();
    g_astro_mode = false;
    magnifications().put({}, -1);
  }
  // Opens the camera, and waits until the size of its pictures is known.
  LiveRun& open() {
    const auto devices = dovrin_enum();
    open_source(devices.at(0));
    EXPECT_TRUE(eventually([&] { return run() && run()->handle() && !view().picture_size().isEmpty(); }));
    return *run();
  }
  void frame() {
    const int before = frames;
    QTimer::singleShot(0, &shell.area, [&] { ++frames; });
    camera.send();
    EXPECT_TRUE(eventually([&] { return frames > before && dovrin_can_grabber(run()->handle(), kFormatRgb); }));
    settle();
  }
  // Drags with the mouse from one point of the picture to another.
  void drag(CameraRects& rects, QPointF from, QPointF to) {
    const ViewMap map = view().map();
    using enum ViewMouse::Kind;
    for (const auto& [kind, at] : {std::pair(Press, from), {Move, to}, {Release, to}}) {
      rects.mouse({.kind = kind,
                   .view = map.to_view(at),
                   .image = at,
                   .button = Qt::LeftButton,
                   .buttons = kind == Release ? Qt::NoButton : Qt::LeftButton});
    }
  }
  LiveRun* run() { return current_live_run(); }
  CScopeView& view() { return shell.live_window()->view(); }
  std::vector<CScopeView*> images() {
    std::vector<CScopeView*> all = shell.views();
    std::erase_if(all, [](CScopeView* v) { return v->kind() != Image; });
    return all;
  }
  QStringList files() { return QDir(place.path()).entryList(QDir::Files); }

  Camera camera;
  QTemporaryDir place;
  ui::Answers answers;
  const Devices devices;
  Pane pane;
  FakeShell shell;
  int frames = 0;
};

}  // namespace capture
