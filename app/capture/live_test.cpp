// A whole live window: real frame, view and capture library; the camera is a fake one.
#include <gtest/gtest.h>

#include <QApplication>
#include <QCheckBox>
#include <QComboBox>
#include <QDir>
#include <QKeyEvent>
#include <QLineEdit>
#include <QRadioButton>
#include <QRegularExpression>
#include <QScrollBar>
#include <QSpinBox>
#include <QTemporaryDir>
#include <QTest>
#include <QTimer>

#include "app/base/app_state.h"
#include "app/base/capture_names.h"
#include "app/base/magn.h"
#include "app/capture/camera_rects.h"
#include "app/capture/devices.h"
#include "app/capture/live_overlay.h"
#include "app/capture/live_run.h"
#include "app/capture/marker_geo_page.h"
#include "app/capture/marker_txt_page.h"
#include "app/capture/module.h"
#include "app/capture/naming_block.h"
#include "app/capture/watermark_dlg.h"
#include "app/imagewin/grid_part.h"
#include "app/imagewin/save_image.h"
#include "app/imagewin/testing_shell.h"
#include "dovrin/fake_camera.h"
#include "dovrin/testing_dovrin.h"
#include "lintavo/lintavo.h"
#include "platform/clock.h"
#include "ui/ask.h"
#include "ui/render.h"
#include "ui/testing_ui.h"

namespace {

using ui::control;

constexpr int kWidth = 640, kHeight = 480;

// Has a region of interest and measuring rectangles, which it takes inside its frame only.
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
  HRESULT put_eSize(uint32_t size) override {  // its region ends, its rectangles stay on their places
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
  const char16_t* name = nullptr;  // its model's
  bool thermometer = true;
  bool cuts_out = false;  // its smaller sizes, in place of binning
  QRect roi;
  int roi_step = 1;  // of its width; 0: it refuses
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

// Stands for the measurement layers.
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

std::vector<std::unique_ptr<ViewPart>> make_parts(ViewHost& host, Where kind) {
  auto parts = capture_module().parts(host, kind);
  parts.push_back(std::make_unique<Layers>());
  return parts;
}

struct Devices {
  Devices() {
    start_devices();
    marker_fini();  // no test keeps its settings for the next one
    dovrin_install(FakeCamera::api());
  }
  ~Devices() { stop_devices(); }
};

struct LiveWindow : testing::Test {
  explicit LiveWindow(FakeCameraOptions options = {.sizes = {{kWidth, kHeight}, {kWidth / 2, kHeight / 2}},
                                                   .stills = {{kWidth * 2, kHeight * 2}}})
      : camera(std::move(options)), shell(make_parts) {
    g_astro_mode = true;  // automatic names and no dialogs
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
  // Opens the camera and waits until its size is known.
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
  // With the mouse, between two places of the picture.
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

TEST_F(LiveWindow, CalibratesInTheLargestPictureOnly) {
  LiveRun& run = open();
  ui::Answers answers;
  EXPECT_TRUE(run.can_calibrate());
  run.SetBinning(2);
  EXPECT_FALSE(run.can_calibrate());
  run.SetBinning(1);
  run.set_resolution(1, false);
  ASSERT_TRUE(eventually([&] { return view().picture_size().width() == kWidth / 2; }));
  EXPECT_FALSE(run.can_calibrate());
  EXPECT_EQ(answers.asked.size(), 2);
}

TEST_F(LiveWindow, ASnapTakesSelectionCalibrationAndDetailsAlong) {
  g_astro_mode = false;
  LiveRun& live = open();
  magnifications().put({{"10X", 500000, "mm"}}, 0);
  EXPECT_FALSE(live.snaps().CanCaptureImage());  // no frame yet
  frame();
  EXPECT_EQ(view().picture_size(), QSize(kWidth, kHeight));
  EXPECT_EQ(shell.live_window()->windowTitle(), "Video [Fake camera]");
  EXPECT_EQ(pane.kinds, std::vector{kSourceNative});
  view().set_selection(QRectF(100, 50, 200, 200));
  live.snaps().CaptureImage();
  ASSERT_EQ(images().size(), 1);
  const CScopeView& snap = *images()[0];
  EXPECT_EQ(snap.picture_size(), QSize(200, 200));
  EXPECT_EQ(snap.calibration(), 500000);
  EXPECT_TRUE(snap.image_modified());
  EXPECT_EQ(snap.info().model, "Fake");
  EXPECT_EQ(snap.info().exposure_value, 10000);
  EXPECT_EQ(snap.info().gain, 100);
  const DibView pixels = snap.image().view();
  EXPECT_EQ(pixels.row(pixels.height - 1)[0], 100);  // the top row stands last
  EXPECT_EQ(pixels.row(pixels.height - 1)[1], 50);
}

TEST_F(LiveWindow, MeasurementsStayOnTheirPlaces) {
  g_astro_mode = false;
  Setting<int>{"Settings", "CaptureWithMeasurement"}.write(1);
  LiveRun& live = open();
  frame();
  Layers& layers = *view().part<Layers>();
  layers.drawn = true;
  view().set_selection(QRectF(100, 80, 200, 200));
  live.snaps().CaptureImage();
  ASSERT_EQ(images().size(), 1);
  const Layers& copied = *images()[0]->part<Layers>();
  EXPECT_TRUE(copied.loaded);
  EXPECT_EQ(copied.point, QPointF(100, 120));
  pane.still = true;  // twice as large
  live.snaps().CaptureImage();
  ASSERT_TRUE(eventually([&] { return images().size() == 2; }));
  EXPECT_EQ(images()[1]->part<Layers>()->point, QPointF(200, 240));

  live.TogglePause();
  camera.HFlip = 1;
  live.flipped();
  EXPECT_EQ(layers.point, QPointF(200, 200));
  live.TogglePause();
  EXPECT_EQ(layers.point, QPointF(kWidth - 200, 200));
  CameraRects& rects = *view().part<CameraRects>();
  live.show_rect(CameraRect::Roi, true);
  drag(rects, {0, 0}, {100, 40});
  drag(rects, {kWidth, kHeight}, {400, 240});
  live.ApplyRoi(true);
  EXPECT_EQ(camera.roi, QRect(kWidth - 400, 40, 300, 200));
  EXPECT_EQ(layers.point, QPointF(kWidth - 300, 160));
  live.ApplyRoi(false);
  EXPECT_EQ(layers.point, QPointF(kWidth - 200, 200));
  live.TogglePause();
  live.SetBinning(2);
  EXPECT_EQ(layers.point, QPointF(kWidth / 2 - 100, 100));
  EXPECT_EQ(dovrin_get_state(live.handle()), kStateRunning);  // or the window would stay black
  live.SetRotation(90);
  EXPECT_EQ(layers.point, QPointF(kHeight / 2 - 100, kWidth / 2 - 100));
  live.TogglePause();
  live.set_resolution(1, false);  // half as large
  EXPECT_EQ(dovrin_get_state(live.handle()), kStateRunning);
  ASSERT_TRUE(eventually([&] { return view().picture_size().width() == kHeight / 4; }));
  EXPECT_EQ(layers.point, QPointF(kHeight / 4 - 50, kWidth / 4 - 50));
  // Plugged in again
  camera.lose();
  ASSERT_TRUE(eventually([&] { return !live.running(); }));
  open_source(dovrin_enum().at(0));
  ASSERT_TRUE(eventually([&] { return live.running(); }));
  EXPECT_EQ(layers.point, QPointF(kHeight / 4 - 50, kWidth / 4 - 50));
  // They say nothing about what another camera sees. That has room when this one has gone or is closed.
  shell.activate(images()[0]->frame());
  open_source({"fake", "Another", kSourceNative});
  EXPECT_EQ(answers.asked, QStringList(lintavo_string("ids_live_busy")));
  EXPECT_EQ(shell.active_view(), &view());
  camera.lose();
  ASSERT_TRUE(eventually([&] { return !live.running(); }));
  answers.boxes = {ui::Answer::No};
  open_source({"fake", "Another", kSourceNative});
  ASSERT_TRUE(eventually([&] {
    QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
    return run() && run()->running();
  }));
  EXPECT_EQ(view().part<Layers>()->point, QPointF(200, 200));
}

TEST_F(LiveWindow, AStillOfItsOwnSizeArrivesLater) {
  LiveRun& live = open();
  frame();
  pane.still = true;
  view().set_selection(QRectF(100, 50, 200, 200));
  live.snaps().CaptureImage();
  EXPECT_EQ(camera_context().mask & kFlagSnapPending, kFlagSnapPending);
  EXPECT_FALSE(live.snaps().CanCaptureImage());
  EXPECT_FALSE(live.series().can_auto_capture());
  EXPECT_FALSE(live.recordings().can_record());
  ASSERT_TRUE(eventually([&] { return images().size() == 1; }));
  EXPECT_EQ(images()[0]->picture_size(), QSize(400, 400));
  EXPECT_EQ(images()[0]->image().view().row(399)[0], 200);
  EXPECT_EQ(camera_context().mask & kFlagSnapPending, 0);
  EXPECT_TRUE(live.snaps().CanCaptureImage());
}

TEST_F(LiveWindow, ARawSnapBecomesAFile) {
  pane.format = kFormatRaw;
  LiveRun& live = open();
  dovrin_put_capture(live.handle(), kFormatRaw);
  frame();
  QDir(place.path()).mkdir("elsewhere");
  for (const char* name : {"elsewhere/a.fit", "a.dng"}) {
    g_astro_mode = QString(name).endsWith("fit");
    answers.files.push_back({.paths = {place.filePath(name)}});
    live.snaps().CaptureImage();
    ImageFile file;
    std::string error;
    ASSERT_TRUE(Morvessa_Open(place.filePath(name).toStdString(), file, error)) << error;
    EXPECT_EQ(QSize(file.image.width(), file.image.height()), QSize(kWidth, kHeight)) << name;
    EXPECT_EQ(file.info.exposure_value * 100, file.info.exposure_scale) << name;
  }
  EXPECT_TRUE(images().empty());
  EXPECT_EQ(QFileInfo(answers.file_questions[1].start).path(), place.filePath("elsewhere"));
  camera.HFlip = 1;  // the samples stay as they are
  live.SetRotation(90);
  frame();
  EXPECT_EQ(live.source().grab(kFormatRaw).info.orientation, 7);

  const DovrinShow show = dovrin_livestack(live.handle(), [](const DibView&, const Light&) {});
  show(PackedDib::create(10, 10, 24), {});
  EXPECT_TRUE(live.snaps().CanCaptureImage());
  live.snaps().CaptureImage();
  ASSERT_EQ(images().size(), 1) << "a stack is taken in any format";
  EXPECT_EQ(images()[0]->picture_size(), QSize(10, 10));
}

TEST_F(LiveWindow, APictureHasTheDateWhenItsExposureBegan) {
  LiveRun& live = open();
  camera.ExpoTime = 3'600'000'000;
  frame();
  const CaptureInfo info = live.source().grab(kFormatRgb).info;
  const auto time = [](const std::string& text) {
    return QDateTime::fromString(QString::fromStdString(text), Qt::ISODateWithMs);
  };
  EXPECT_EQ((time(info.date_original).msecsTo(time(info.date_digitised)) + 500) / 1000, 3600);
  EXPECT_EQ(info.exposure_value / info.exposure_scale, 3600);
}

// However a picture leaves the window, what is told of it is true of its frame, whatever was changed before it was
// written.
TEST_F(LiveWindow, EveryPictureTellsHowItsOwnFrameWasTaken) {
  g_astro_mode = false;
  kSequencesSaved.write(true);
  kExtension.write("png");
  magnifications().put({{"10X", 500000, "mm"}, {"40X", 2000000, "mm"}}, 0);
  const auto open_camera = [&](const char16_t* name, int magnification) {
    camera.name = name;
    open_source({"fake", QString::fromUtf16(name), kSourceNative});
    EXPECT_TRUE(eventually([&] { return run() && run()->handle() && !view().picture_size().isEmpty(); }));
    magnifications().choose(magnification);
  };
  const auto close_camera = [&] {
    shell.live_window()->close_now();
    EXPECT_TRUE(eventually([&] {
      QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
      return !shell.live_window();
    }));
  };
  QDateTime before, after;
  const auto shoot = [&] {  // the frame that is taken; its time is no other's
    platform::pause_ms(5);
    before = QDateTime::currentDateTime();
    frame();
    after = QDateTime::currentDateTime();
    platform::pause_ms(5);
  };

  using Told = std::pair<CaptureInfo, double>;
  const auto opened = [&] { return Told(images().back()->info(), images().back()->calibration()); };
  const auto saved = [&] {
    ImageFile file;
    std::string error;
    EXPECT_TRUE(Morvessa_Open(place.filePath(files().value(0)).toStdString(), file, error)) << error;
    return Told(file.info, file.calibration);
  };
  const auto film = [&] {
    QFile file(place.filePath(files().value(0)));
    EXPECT_TRUE(file.open(QFile::ReadOnly));
    const QString head = QString::fromLatin1(file.read(16 << 10));
    const auto note = QRegularExpression("Exposure: (\\S+) s; Scale: (\\S+) pixels").match(head);
    CaptureInfo info{.exposure_value = static_cast<int>(note.captured(1).toDouble() * 1e6),
                     .exposure_scale = 1'000'000,
                     .binning = 1,
                     .model = "Colour"};
    info.date_original = head.mid(head.indexOf("ICRD") + 8, 29).toStdString();
    return Told(info, note.captured(2).toDouble());
  };
  const struct {
    const char* name;
    std::function<void(LiveRun&)> take;
    std::function<Told()> told;
  } ways[] = {
      {"snap",
       [&](LiveRun& live) {
         shoot();
         camera.ExpoTime = 45'000'000;  // of the next shot
         live.snaps().CaptureImage();
       },
       opened},
      {"still",
       [&](LiveRun& live) {
         pane.still = true;
         before = QDateTime::currentDateTime();
         live.snaps().CaptureImage();
         while (dovrin_still_size(live.handle()).isEmpty()) platform::pause_ms(1);
         after = QDateTime::currentDateTime();
         camera.ExpoTime = 45'000'000;  // while its message waits
         platform::pause_ms(5);
         EXPECT_TRUE(eventually([&] { return !camera_is_taken(); }));
         pane.still = false;
       },
       opened},
      {"raw snap",
       [&](LiveRun& live) {
         pane.format = kFormatRaw;
         dovrin_put_capture(live.handle(), kFormatRaw);
         shoot();
         camera.ExpoTime = 45'000'000;
         answers.files.push_back({.paths = {place.filePath("a.dng")}});
         live.snaps().CaptureImage();
         pane.format = kFormatRgb;
       },
       saved},
      {"live stack",
       [&](LiveRun& live) {
         Light light;
         const DovrinShow show =
             dovrin_livestack(live.handle(), [&](const DibView&, const Light& frame) { light = frame; });
         shoot();
         show(PackedDib::create(kWidth, kHeight, 24), light);
         camera.ExpoTime = 45'000'000;
         live.snaps().CaptureImage();
         dovrin_livestack(live.handle(), {});
       },
       opened},
      {"sequence",
       [&](LiveRun&) {
         pane.trigger_ = {.mode = TriggerMode::Software, .state = TriggerState::Sequence, .total = 1};
         shoot();
         pane.trigger_ = {};
       },
       saved},
      {"time-lapse",
       [&](LiveRun& live) {
         QTimer::singleShot(0, [] {
           auto& dialog = dynamic_cast<QDialog&>(*QApplication::activeModalWidget());
           control<QRadioButton>(dialog, "every_frame")->click();
           dialog.accept();
         });
         live.series().ToggleAutoCapture();
         shoot();
       },
       saved},
      {"film",
       [&](LiveRun& live) {
         QString error;
         EXPECT_TRUE(dovrin_start_capture_astro(live.handle(), place.filePath("a.avi"), 0, 0, error));
         shoot();
       },
       film},
  };
  for (const auto& way : ways) {
    SCOPED_TRACE(way.name);
    camera.ExpoTime = 10'000;
    open_camera(u"Colour", 0);
    run()->set_resolution(0, false);
    run()->SetBinning(1);
    EXPECT_TRUE(eventually([&] { return view().picture_size() == QSize(kWidth, kHeight); }));
    frame();
    way.take(*run());
    // Everything is another one now, as if the user had gone on while the file is written.
    camera.ExpoTime = 45'000'000;
    magnifications().choose(1);
    run()->SetBinning(2);
    run()->set_resolution(1, false);
    close_camera();
    open_camera(u"Other", 1);
    frame();
    EXPECT_TRUE(eventually([] { return dovrin_rests().empty(); }));

    const auto [info, calibration] = way.told();
    const bool still = way.name == std::string("still");
    EXPECT_EQ(calibration, 500000 * (still ? 2 : 1));
    EXPECT_EQ(info.exposure_value * 100, info.exposure_scale);
    EXPECT_EQ(info.binning, still ? 0 : 1);
    EXPECT_EQ(info.model, "Colour");
    const QDateTime began = QDateTime::fromString(QString::fromStdString(info.date_original), Qt::ISODateWithMs);
    EXPECT_GE(began, before.addMSecs(-10));  // the exposure
    EXPECT_LE(began, after.addMSecs(-10));
    for (const QString& name : files()) QFile::remove(place.filePath(name));
    close_camera();
  }
}

TEST_F(LiveWindow, ACameraMeasuresWithItsOwnMagnification) {
  g_astro_mode = false;
  magnifications().put({{"10X", 500000, "mm"}}, -1);
  const auto scale_of = [&](const char* name, bool chosen = false) {
    open_source({"fake", name, kSourceNative});
    EXPECT_TRUE(eventually([&] { return run() && run()->handle() && !view().picture_size().isEmpty(); }));
    if (chosen) magnifications().choose(0);
    frame();
    const double scale = view().calibration();
    shell.live_window()->close_now();
    EXPECT_TRUE(eventually([&] {
      QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
      return !shell.live_window();
    }));
    return scale;
  };
  EXPECT_EQ(scale_of("Colour", true), 500000);
  EXPECT_EQ(scale_of("Mono"), 0);
  EXPECT_EQ(scale_of("Colour"), 500000);
}

TEST_F(LiveWindow, AStillThatDoesNotComeIsTold) {
  pane.still = camera.lose_stills = true;
  LiveRun& live = open();
  frame();
  live.snaps().CaptureImage();
  camera.send(40);
  ASSERT_TRUE(eventually([&] { return !answers.asked.isEmpty(); }));
  EXPECT_TRUE(live.snaps().CanCaptureImage());
}

// The states of commands are asked for once, with the first frame of a new form.
TEST_F(LiveWindow, CommandsFollowTheFirstFrameAfterAChange) {
  LiveRun& live = open();
  bool usable = false;
  shell.refreshed = [&] { usable = live.snaps().CanCaptureImage(); };
  frame();
  EXPECT_TRUE(usable);
  for (const int binning : {2, 1}) {
    camera.send();  // its message still waits when the form changes
    live.SetBinning(binning);
    settle();
    frame();
    EXPECT_TRUE(usable);
  }
  shell.refreshed = [] {};
}

// Of a triggered frame both formats are there. In video mode the next one is the first with raw samples.
TEST_F(LiveWindow, TheFormatMayChangeWhenAFrameHasCome) {
  g_astro_mode = false;
  LiveRun& live = open();
  for (const TriggerMode mode : {TriggerMode::Video, TriggerMode::Software}) {
    dovrin_put_capture(live.handle(), pane.format = kFormatRgb);
    dovrin_put_trigger(live.handle(), mode);
    frame();
    dovrin_put_capture(live.handle(), pane.format = kFormatRaw);
    answers.files.push_back({.paths = {place.filePath("a.dng")}});
    live.snaps().CaptureImage();
    const bool told = answers.asked == QStringList(lintavo_string("ids_snap_noraw"));
    EXPECT_EQ(told, mode == TriggerMode::Video);
    EXPECT_EQ(files().size(), told ? 0 : 1);
    answers.asked.clear();
    answers.files.clear();
  }
}

TEST_F(LiveWindow, TimeLapseEndsWithItsLastImage) {
  kAstroCaptureAll.write(true);
  kAstroTimes.write(3);
  kNameFormat.write(NameFormat::Number);
  LiveRun& live = open();
  frame();
  shell.activate(nullptr);  // a snap is in front, say
  live.series().ToggleAutoCapture();
  EXPECT_TRUE(shell.active_view());
  EXPECT_EQ(camera_context().mask & kFlagTimeLapse, kFlagTimeLapse);
  live.snaps().CaptureImage();  // not meanwhile
  EXPECT_TRUE(images().empty());
  frame();
  camera.send(2);  // the window is busy
  frame();
  EXPECT_TRUE(live.series().status().endsWith("Left out=2"));
  for (int i = 0; i < 3; ++i) frame();
  EXPECT_TRUE(eventually([&] { return !live.series().auto_capture(); }));
  live.series().close();
  EXPECT_EQ(files(), QStringList({"0001.png", "0002.png", "0003.png"}));
  EXPECT_EQ(camera_context().mask & kFlagTimeLapse, 0);
  settle();
  ASSERT_EQ(answers.asked.size(), 1);  // of its gap
  EXPECT_TRUE(answers.asked.takeFirst().endsWith(": 2"));

  kAstroFolder.write("/dev/null/none");  // can't be saved: told once, and it ends
  live.series().ToggleAutoCapture();
  for (int i = 0; i < 3; ++i) frame();
  ASSERT_EQ(answers.asked.size(), 1);
  EXPECT_TRUE(answers.asked[0].contains("/dev/null/none"));
  EXPECT_FALSE(live.series().auto_capture());
}

TEST_F(LiveWindow, ATimeLapseWaitsForItsSeconds) {
  kAstroInterval.write(60);
  LiveRun& live = open();
  frame();
  live.series().ToggleAutoCapture();
  frame();
  QTest::qWait(300);
  live.series().close();
  EXPECT_TRUE(files().isEmpty());
}

TEST_F(LiveWindow, ATimeLapseStaysInItsFolder) {
  kAstroCaptureAll.write(true);
  LiveRun& live = open();
  frame();
  live.series().ToggleAutoCapture();
  frame();
  const QTemporaryDir other;
  kAstroFolder.write(other.path());  // a batch of images is saved meanwhile, say
  frame();
  live.series().close();
  EXPECT_EQ(files().size(), 2);
}

TEST_F(LiveWindow, ABatchRecordsOneFileAfterTheOther) {
  Setting<int>{"BatchRecord", "Number"}.write(2);
  Setting<int>{"BatchRecord", "Inteval"}.write(0);
  kLimitFrameOn.write(true);
  kLimitFrame.write(3);
  LiveRun& live = open();
  frame();
  live.recordings().ToggleBatchRecord();
  EXPECT_TRUE(live.recordings().batch());
  EXPECT_FALSE(live.snaps().CanCaptureImage());
  EXPECT_TRUE(eventually([&] {
    if (dovrin_fcapturing(live.handle())) camera.send();
    return !live.recordings().batch();
  }));
  ASSERT_EQ(files(), QStringList({"0001.ser", "0002.ser"}));
  for (const QString& name : files()) {
    SerReader reader;
    std::string error;
    ASSERT_TRUE(reader.open(place.filePath(name).toStdString(), error)) << error;
    EXPECT_EQ(reader.frames(), 3);
  }
  EXPECT_TRUE(answers.asked.isEmpty());

  kRecordFolder.write("/dev/null/none");  // a batch that can't go on ends and says so
  live.recordings().ToggleBatchRecord();
  EXPECT_FALSE(live.recordings().batch());
  EXPECT_EQ(answers.asked.size(), 1);
}

TEST_F(LiveWindow, ABatchEndsWithARecordingThatFails) {
  kLimitFrameOn.write(true);
  LiveRun& live = open();
  frame();
  live.recordings().ToggleBatchRecord();
  frame();
  live.set_resolution(1, false);  // the file can't take frames of another size
  camera.send();
  ASSERT_TRUE(eventually([&] { return !answers.asked.isEmpty() && !live.recordings().batch(); }));
  EXPECT_TRUE(live.recordings().can_record());
}

TEST_F(LiveWindow, BetweenTheVideosOfABatchNothingElseRuns) {
  Setting<int>{"BatchRecord", "Inteval"}.write(3600);
  kLimitFrameOn.write(true);
  kLimitFrame.write(1);
  LiveRun& live = open();
  frame();
  live.recordings().ToggleBatchRecord();
  camera.send();
  ASSERT_TRUE(eventually([&] { return !dovrin_fcapturing(live.handle()); }));
  settle();
  EXPECT_EQ(camera_context().mask, kFlagBatch);
  EXPECT_TRUE(shell.status[StatusPane::Source].contains(": 1/10; Time=00:00/"));
  EXPECT_FALSE(live.recordings().can_record() || live.snaps().CanCaptureImage() || live.series().can_auto_capture() ||
               live.recordings().can_broadcast());
  live.recordings().ToggleBatchRecord();
  EXPECT_TRUE(live.recordings().can_record() && live.snaps().CanCaptureImage());
}

TEST_F(LiveWindow, RulersOfASizeThatIsCutOutAreThoseOfTheLargest) {
  g_astro_mode = false;
  load_unit_file({});
  units().choose(4);  // micrometres
  camera.cuts_out = true;
  LiveRun& live = open();
  magnifications().put({{"10X", 500000, "mm"}}, 0);
  const auto ruler = [&] {
    frame();
    const TickScale scale = view().part<GridPart>()->ticks({1, 1});
    return std::pair(scale.label(10).toStdString(), scale.position(10));
  };
  const auto largest = ruler();
  live.set_resolution(1, false);
  ASSERT_TRUE(eventually([&] { return view().picture_size().width() == kWidth / 2; }));
  EXPECT_EQ(ruler(), largest);
  units().choose(0);
}

TEST_F(LiveWindow, GeometryFollowsBinningRotationAndRegion) {
  LiveRun& live = open();
  CameraRects& rects = *view().part<CameraRects>();
  live.show_rect(CameraRect::WhiteBalance, true);
  live.show_rect(CameraRect::Roi, true);
  view().SetZoom({1, 2});

  live.SetBinning(2);
  EXPECT_EQ(view().picture_size(), QSize(320, 240));
  EXPECT_EQ(view().zoom(), (Zoom{1, 2}));  // stays
  EXPECT_EQ(rects.GetCameraRect(CameraRect::WhiteBalance), QRectF(50, 50, 50, 50));
  live.SetBinning(1);
  live.SetRotation(90);
  EXPECT_EQ(view().picture_size(), QSize(480, 640));
  EXPECT_EQ(rects.GetCameraRect(CameraRect::WhiteBalance), QRectF(280, 100, 100, 100));
  live.SetRotation(0);

  // The user drags the region's corner, then applies it: rectangles outside are brought in.
  drag(rects, {0, 0}, {250, 100});
  live.ApplyRoi(true);
  EXPECT_EQ(camera.roi, QRect(250, 100, 390, 380));
  EXPECT_EQ(view().picture_size(), QSize(390, 380));
  EXPECT_GE(camera.white.left, 250);
  EXPECT_EQ(camera.exposure, (PictureRect{300, 200, 400, 300}));
  live.ApplyRoi(false);
  EXPECT_EQ(view().picture_size(), QSize(kWidth, kHeight));

  drag(rects, {0, 0}, {620, 460});
  live.ApplyRoi(true);
  EXPECT_EQ(answers.asked.size(), 1);  // too small
  EXPECT_TRUE(camera.roi.isEmpty());
  live.ApplyRoi(false);  // takes back what was dragged, too
  EXPECT_EQ(rects.GetCameraRect(CameraRect::Roi), QRectF(0, 0, kWidth, kHeight));
}

// The camera keeps them, but not the region: the next day they would measure a corner of the whole picture.
TEST_F(LiveWindow, RectanglesThatARegionBroughtInLeaveWithIt) {
  using End = void (*)(LiveWindow&);
  constexpr End kEnds[] = {
      [](LiveWindow& t) { t.run()->ApplyRoi(false); },
      [](LiveWindow& t) {
        t.run()->set_resolution(1, false);
        EXPECT_TRUE(eventually([&] { return t.view().picture_size().width() == kWidth / 2; }));
      },
      [](LiveWindow& t) { t.shell.live_window()->close_now(); },
      [](LiveWindow& t) {
        t.camera.lose();
        EXPECT_TRUE(eventually([&] { return !t.run()->running(); }));
        delete t.shell.area.subWindowList().at(0);  // as the main frame does when it closes
      },
  };
  for (const End end : kEnds) {
    camera.put_eSize(0);
    camera.white = camera.exposure = {10, 10, 110, 110};
    LiveRun& live = open();
    live.show_rect(CameraRect::Roi, true);
    drag(*view().part<CameraRects>(), {0, 0}, {250, 100});
    live.ApplyRoi(true);
    EXPECT_GE(camera.white.left, 250);
    camera.exposure = {400, 300, 500, 400};  // the user has moved it
    end(*this);
    uint32_t half = 0;
    camera.get_eSize(&half);
    EXPECT_EQ(camera.white, (half ? PictureRect{96, 72, 224, 168} : PictureRect{256, 192, 384, 288}));
    EXPECT_EQ(camera.exposure, (half ? PictureRect{200, 150, 250, 200} : PictureRect{400, 300, 500, 400}));
    for (QMdiSubWindow* const window : shell.area.subWindowList()) delete window;
    settle();
  }
}

// What is marked in it is what the user sees there.
TEST_F(LiveWindow, APausedPictureStaysAsItIsUntilItGoesOn) {
  LiveRun& live = open();
  CameraRects& rects = *view().part<CameraRects>();
  QPointF& point = view().part<Layers>()->point;
  for (const CameraRect which : {CameraRect::WhiteBalance, CameraRect::Roi}) live.show_rect(which, true);
  const struct {
    int flip, degrees;
    QSize size;
    QPointF point;
  } cases[] = {{1, 0, {kWidth, kHeight}, {kWidth - 200, 200}},
               {0, 180, {kWidth, kHeight}, {kWidth - 200, kHeight - 200}},
               {1, 90, {kHeight, kWidth}, {kHeight - 200, kWidth - 200}}};
  for (const auto& c : cases) {
    const auto turn = [&](int flip, int degrees) {
      camera.HFlip = flip;
      live.flipped();
      live.SetRotation(degrees);
    };
    frame();
    live.TogglePause();
    turn(c.flip, c.degrees);
    EXPECT_EQ(dovrin_get_state(live.handle()), kStatePaused) << c.degrees;
    EXPECT_EQ(view().picture_size(), QSize(kWidth, kHeight));
    EXPECT_EQ(point, QPointF(200, 200));
    camera.white = {100, 100, 200, 200};
    live.flipped();  // as after a parameter group
    EXPECT_EQ(rects.GetCameraRect(CameraRect::WhiteBalance), QRectF(100, 100, 100, 100));
    drag(rects, {150, 150}, {170, 190});
    EXPECT_EQ(camera.white, (PictureRect{120, 140, 220, 240}));
    live.TogglePause();
    EXPECT_EQ(view().picture_size(), c.size);
    EXPECT_EQ(point, c.point);

    turn(0, 0);
    live.TogglePause();
    turn(c.flip, c.degrees);
    drag(rects, {kWidth, kHeight}, {300, 240});
    live.ApplyRoi(true);
    EXPECT_EQ(camera.roi, QRect(0, 0, 300, 240)) << c.degrees;
    EXPECT_EQ(view().picture_size(), c.degrees == 90 ? QSize(240, 300) : QSize(300, 240));
    live.ApplyRoi(false);
    EXPECT_EQ(point, c.point);
    turn(0, 0);
    EXPECT_EQ(point, QPointF(200, 200));
  }
}

// It may have taken hours.
TEST_F(LiveWindow, APictureOfATriggerStaysAsItIsUntilTheNextComes) {
  LiveRun& live = open();
  const QPointF& point = view().part<Layers>()->point;
  pane.trigger_ = {TriggerMode::Software, TriggerState::Idle};
  frame();
  const struct {
    int flip, degrees;
    QPointF point;
  } cases[] = {{1, 0, {kWidth - 200, 200}}, {0, 180, {kWidth - 200, kHeight - 200}}, {0, 0, {200, 200}}};
  for (const auto& c : cases) {
    const QPointF before = point;
    camera.HFlip = c.flip;
    live.flipped();
    live.SetRotation(c.degrees);
    EXPECT_EQ(point, before);
    EXPECT_TRUE(live.snaps().CanCaptureImage());
    frame();
    EXPECT_EQ(point, c.point);
  }
}

TEST_F(LiveWindow, AnotherLiveSizeFitsTheZoomAnew) {
  LiveRun& live = open();
  view().SetZoom({4, 1});
  live.set_resolution(1, false);
  ASSERT_TRUE(eventually([&] { return view().picture_size() == QSize(kWidth / 2, kHeight / 2); }));
  EXPECT_EQ(view().zoom(), (Zoom{1, 1}));
  view().frame()->fit_window();
  live.set_resolution(0, false);
  ASSERT_TRUE(eventually([&] { return view().picture_size() == QSize(kWidth, kHeight); }));
  settle();
  EXPECT_EQ(view().horizontalScrollBar()->maximum() + view().verticalScrollBar()->maximum(), 0);
  shell.area.resize(700, 400);
  live.SetRotation(90);  // the user has chosen no zoom
  settle();
  EXPECT_EQ(view().horizontalScrollBar()->maximum() + view().verticalScrollBar()->maximum(), 0);
}

TEST_F(LiveWindow, TheRegionIsTheOneThatTheCameraTook) {
  LiveRun& live = open();
  live.show_rect(CameraRect::Roi, true);
  for (const auto& [step, size] : {std::pair(0, QSize(kWidth, kHeight)), {16, QSize(384, 380)}}) {
    camera.roi_step = step;
    drag(*view().part<CameraRects>(), {0, 0}, {250, 100});
    live.ApplyRoi(true);
    EXPECT_EQ(view().picture_size(), size);
    EXPECT_EQ(answers.asked.size(), 1);
  }
}

TEST_F(LiveWindow, APictureThatStandsIsSnappedButNotSavedAgainAndAgain) {
  kAstroInterval.write(1);
  pane.still = true;
  LiveRun& live = open();
  frame();
  live.series().ToggleAutoCapture();  // as before a trigger: no more frames come by themselves
  settle();
  EXPECT_TRUE(files().isEmpty());
  frame();
  ASSERT_TRUE(eventually([&] { return !files().isEmpty(); }));
  QTest::qWait(1200);  // past the next interval
  EXPECT_EQ(files().size(), 1);
  live.series().ToggleAutoCapture();
  live.TogglePause();
  live.snaps().CaptureImage();
  ASSERT_EQ(images().size(), 1);
  EXPECT_EQ(images()[0]->picture_size(), QSize(kWidth, kHeight));
  live.series().ToggleAutoCapture();
  settle();
  EXPECT_TRUE(live.series().auto_capture());
  EXPECT_EQ(dovrin_get_state(live.handle()), kStateRunning) << "or it would wait for pictures in vain";
  camera.lose();
  ASSERT_TRUE(eventually([&] { return !live.series().auto_capture(); }));
  EXPECT_FALSE(live.series().can_auto_capture());
  EXPECT_EQ(files().size(), 1);
  live.snaps().CaptureImage();
  EXPECT_EQ(images().size(), 2);
}

// ---- Over the picture

// Its stills have the largest size; it shows half of that.
struct OverlaidWindow : LiveWindow {
  OverlaidWindow()
      : LiveWindow({.sizes = {{kWidth * 2, kHeight * 2}, {kWidth, kHeight}}, .stills = {{kWidth * 2, kHeight * 2}}}) {
    g_astro_mode = false;
    load_unit_file({});
    units().choose(4);  // micrometres
    camera.put_eSize(1);
    open();
    magnifications().put({{"10X", 500000, "mm"}}, 0);
    frame();
  }
  ~OverlaidWindow() override {
    marker_fini();
    units().choose(0);
  }
  const CScopeView& snap(bool still) {
    pane.still = still;
    const size_t before = images().size();
    run()->snaps().CaptureImage();
    EXPECT_TRUE(eventually([&] { return images().size() > before; }));
    return *images().back();
  }
  // The longest row of pixels of this colour, which the camera's pattern has one at a time at most.
  static int longest_run(const CScopeView& view, QRgb colour) {
    const QImage image = ui::to_qimage(view.image());
    int longest = 0;
    for (int y = 0; y < image.height(); ++y) {
      for (int x = 0, run = 0; x < image.width(); ++x) {
        run = image.pixel(x, y) == colour ? run + 1 : 0;
        longest = std::max(longest, run);
      }
    }
    return longest;
  }
};

TEST(ScaleBar, LengthsAndLabels) {
  const struct {
    double factor, calibration;
    int height;
    double length;
    const char* label;
  } cases[] = {{1e6, 5e5, 1536, 250, "500u"},
               {1e6, 2.5e5, 1536, 250, "1000u"},
               {1e6, 5e5, 1535, 100, "200u"},
               {1e3, 3e6, 768, 150, "5/100(u)"}};
  for (const auto& c : cases) {
    const auto bars = scale_bars({.factor = c.factor, .symbol = "u"}, c.calibration, c.height);
    ASSERT_FALSE(bars.empty());
    EXPECT_NEAR(bars[0].length, c.length, 1e-6);
    EXPECT_EQ(bars[0].label.toStdString(), c.label);
  }
  for (const double none : {0.0, double(INFINITY), double(NAN)})
    EXPECT_TRUE(scale_bars({.factor = 1e6}, none, 768).empty());
}

TEST_F(OverlaidWindow, AScaleBarHasTheLengthOfItsLabelInEveryCapture) {
  CMarkerTxtPage page;
  control<QCheckBox>(page, "scale")->click();
  page.apply();
  marker_set_captureafter(true);
  const struct {
    bool still;
    int selected;  // width; 0: all
    double micrometres;
  } cases[] = {{false, 0, 500},  {true, 0, 200},    {false, 300, 500},
               {true, 300, 200}, {false, 100, 200}, {true, 45, 100}};
  for (const auto& c : cases) {
    view().set_selection(c.selected ? std::optional(QRectF(200, 20, c.selected, 100)) : std::nullopt);
    const CScopeView& taken = snap(c.still);
    EXPECT_NEAR(longest_run(taken, qRgb(255, 255, 0)), c.micrometres * 1e-6 * taken.calibration(), 1)
        << c.still << ' ' << c.selected;
  }
}

TEST_F(OverlaidWindow, AStillIsTheWholeSensorAtItsOwnSize) {
  EXPECT_EQ(snap(false).info().binning, 2);
  run()->show_rect(CameraRect::Roi, true);
  drag(*view().part<CameraRects>(), {0, 0}, {60, 40});
  run()->ApplyRoi(true);
  run()->SetBinning(2);
  frame();
  view().set_selection(QRectF(10, 5, 50, 50));
  const CScopeView& cut = snap(true);
  EXPECT_EQ(cut.info().binning, 1);
  ASSERT_EQ(cut.picture_size(), QSize(200, 200));
  const QRgb corner = ui::to_qimage(cut.image()).pixel(0, 0);
  EXPECT_EQ(QPoint(qBlue(corner), qGreen(corner)), QPoint(160, 100));

  view().set_selection({});
  kGridMode.write(GridMode::Manual);
  kGridColour.write(0xFFFFFF);
  GridPart& grid = *view().part<GridPart>();
  grid.drag_line(grid.add_line(Qt::Horizontal), view().map().to_view(QPointF(0, 200.5)));
  Setting<int>{"Settings", "CaptureWithGrid"}.write(1);
  const CScopeView& whole = snap(true);
  EXPECT_EQ(longest_run(whole, qRgb(255, 255, 255)), kWidth * 2);
  EXPECT_EQ(ui::to_qimage(whole.image()).pixel(0, 880), qRgb(255, 255, 255));
}

TEST_F(OverlaidWindow, AMarkerStoresTheFieldsOfItsFigure) {
  CMarkerGeoPage page;
  control<QComboBox>(page, "type")->setCurrentIndex(MarkerGeo::kCross);
  for (const char* name : {"size1", "size2", "x", "rotation"}) control<QSpinBox>(page, name)->setValue(45);
  control<QComboBox>(page, "type")->setCurrentIndex(MarkerGeo::kCircle);
  EXPECT_TRUE(control(page, "rotation")->isHidden());
  page.apply();
  EXPECT_EQ(marker_get_markergeo(), (MarkerGeo{.type = MarkerGeo::kCircle, .size1 = 45, .x = 45, .rotation = 45000}));
  EXPECT_EQ(shell.status[StatusPane::Position].toStdString(), "Marker 45, 0; Watermark 0, 0, 0.0°");
  EXPECT_EQ(control<QSpinBox>(CMarkerGeoPage(), "rotation")->value(), 45);
}

TEST_F(OverlaidWindow, AWatermarkIsCheckedAndFollowsTheKeys) {
  const DovrinHandle handle = run()->handle();
  for (const int bits : {8, 24})
    ASSERT_TRUE(ui::to_qimage(PackedDib::create(16, 16, bits)).save(place.filePath(QString("%1.bmp").arg(bits))));
  ASSERT_TRUE(QFile::copy(place.filePath("24.bmp"), place.filePath("cut.bmp")) &&
              QFile::resize(place.filePath("cut.bmp"), 30));
  const auto choose = [&](const QString& file, const char* percent) {
    CWatermarkDlg dialog(nullptr, handle);
    control<QLineEdit>(dialog, "file")->setText(file.isEmpty() ? file : place.filePath(file));
    control(dialog, "transparency")->findChild<QLineEdit*>()->setText(percent);
    answers.asked.clear();
    dialog.accept();
  };
  const struct {
    const char *file, *percent, *message;
  } wrong[] = {{"24.bmp", "101", "ids_watermarkdlg_transpant"},
               {"8.bmp", "0", "ids_watermarkdlg_24bit"},
               {"cut.bmp", "0", "ids_err_openfile"},
               {"none.bmp", "0", "ids_err_openfile"}};
  for (const auto& c : wrong) {
    choose(c.file, c.percent);
    EXPECT_TRUE(answers.asked.value(0).startsWith(lintavo_string(c.message))) << c.file;
    EXPECT_FALSE(dovrin_water_can(handle));
  }
  EXPECT_EQ(Setting<int>("Water", "Transparnet", 50).read(), 50);

  choose("24.bmp", "100");
  EXPECT_EQ(control<QLineEdit>(CWatermarkDlg(nullptr, handle), "file")->text(), place.filePath("24.bmp"));
  for (const auto& [key, held] : {std::pair<int, Qt::KeyboardModifiers>(Qt::Key_Up, Qt::ShiftModifier),
                                  {Qt::Key_Right, Qt::ShiftModifier},
                                  {Qt::Key_Right, Qt::NoModifier},
                                  {Qt::Key_Left, Qt::ShiftModifier | Qt::ControlModifier}}) {
    QKeyEvent press(QEvent::KeyPress, key, held);
    QApplication::sendEvent(&view(), &press);
  }
  EXPECT_EQ(shell.status[StatusPane::Position].toStdString(), "Marker 0, 0; Watermark 1, -1, -1.0°");
  choose("", "0");
  EXPECT_FALSE(dovrin_water_can(handle));
}

TEST_F(LiveWindow, ASourceThatFailsClosesItsWindowAndSaysSo) {
  for (const bool opens : {false, true}) {
    camera.refuse_open = !opens;
    camera.refuse_start = opens;
    answers.asked.clear();
    open_source({"fake", "Fake camera", kSourceNative});
    ASSERT_TRUE(eventually([&] { return !answers.asked.isEmpty(); }));
    EXPECT_TRUE(answers.asked[0].startsWith("Fake camera: "));
    EXPECT_TRUE(eventually([&] { return !shell.live_window(); }));
    EXPECT_EQ(camera_context().kind, kSourceNone);
  }
}

TEST_F(LiveWindow, ALostCameraEndsWhatRanAndMakesRoom) {
  kAstroCaptureAll.write(true);
  LiveRun& live = open();
  frame();
  live.series().ToggleAutoCapture();
  camera.lose();
  ASSERT_TRUE(eventually([&] { return !live.running() && !live.series().auto_capture(); }));
  EXPECT_TRUE(answers.asked.value(0).startsWith(lintavo_string("ids_capture_broken")));
  EXPECT_EQ(shell.live_window()->windowTitle(), "Video [Fake camera: no connection]");
  EXPECT_EQ(pane.events, std::vector<uint32_t>{ZENTRIX_EVENT_DISCONNECTED});
  // Its last picture can still be had, and doesn't pass for a new one.
  live.snaps().CaptureImage();
  EXPECT_EQ(images().size(), 1);
  EXPECT_TRUE(eventually([&] { return answers.asked.value(1).startsWith(lintavo_string("ids_capture_old")); }));
  // The same window takes the next camera.
  EXPECT_NE(shell.status[StatusPane::Temperature], "");
  camera.thermometer = false;
  open_source(dovrin_enum().at(0));
  EXPECT_TRUE(eventually([&] { return live.running(); }));
  frame();
  EXPECT_EQ(shell.live_window()->windowTitle(), "Video [Fake camera]");
  EXPECT_EQ(shell.status[StatusPane::Temperature], "");
  // What was drawn over its last picture outlives a camera that can't be opened again.
  view().part<Layers>()->drawn = true;
  camera.lose();
  ASSERT_TRUE(eventually([&] { return !live.running(); }));
  camera.refuse_open = true;
  answers.asked.clear();
  open_source(dovrin_enum().at(0));
  ASSERT_TRUE(eventually([&] { return !answers.asked.isEmpty(); }));
  EXPECT_TRUE(shell.live_window());
}

TEST_F(LiveWindow, FramesOfASequenceAreCapturedAndCounted) {
  open();
  frame();
  pane.trigger_ = {.mode = TriggerMode::Software, .state = TriggerState::Sequence, .total = 2};
  frame();
  EXPECT_EQ(images().size(), 1);
  g_full_screen = true;  // no window can open
  frame();
  g_full_screen = false;
  kSequencesSaved.write(true);
  frame();
  EXPECT_EQ(pane.arrivals, 3);
  EXPECT_EQ(images().size(), 1);
  run()->series().close();
  EXPECT_EQ(files().size(), 2);
  kSequencesSaved.write(false);
  const DovrinShow show = dovrin_livestack(run()->handle(), [](const DibView&, const Light&) {});
  show(PackedDib::create(10, 10, 24), {});
  frame();
  ASSERT_EQ(images().size(), 2);
  EXPECT_EQ(images()[1]->picture_size(), QSize(kWidth, kHeight)) << "the exposure, not the stack";
}

TEST_F(LiveWindow, ASequenceTellsAtOnceThatImagesAreLost) {
  kSequencesSaved.write(true);
  QFile file(place.filePath("a file"));
  ASSERT_TRUE(file.open(QFile::WriteOnly));
  kAstroFolder.write(file.fileName() + "/no folder");
  open();
  for (unsigned i = 0; i < 3; ++i) {  // it goes on without them
    pane.trigger_ = {.mode = TriggerMode::Software, .state = TriggerState::Sequence, .frames = i, .total = 3};
    frame();
    settle();
    ASSERT_EQ(answers.asked.size(), 1);
    EXPECT_TRUE(answers.asked[0].startsWith(lintavo_string("ids_sequence_fail")));
  }
}

TEST_F(LiveWindow, ATimeLapseAndASequenceSaveAFrameOnce) {
  kSequencesSaved.write(true);
  kAstroCaptureAll.write(true);
  LiveRun& live = open();
  frame();
  live.series().ToggleAutoCapture();
  pane.trigger_ = {.mode = TriggerMode::External, .state = TriggerState::Armed};
  frame();
  frame();
  live.series().end_auto_capture();
  frame();  // now the sequence does
  live.series().close();
  EXPECT_EQ(files().size(), 3);
}

TEST_F(LiveWindow, FilesOfASeriesAppearWhole) {
  SeriesWriter writer;
  QString error;
  for (int i = 0; i < 3; ++i) {  // in one second, which is their name
    EXPECT_TRUE(writer.save(place.path(), {.image = plain(2000, 2000, 9)}, error));
    for (const QFileInfo& file : QDir(place.path()).entryInfoList(QDir::Files)) EXPECT_GT(file.size(), 0);
  }
  writer.finish();
  EXPECT_EQ(files().size(), 3);
}

// Whatever is under way, the camera is closed once, nothing of the window stays in the mask, and nothing hangs.
TEST_F(LiveWindow, ClosesInTheMiddleOfAnything) {
  kAstroCaptureAll.write(true);
  kLimitFrameOn.write(true);
  using Do = void (*)(LiveWindow&);
  const Do cases[] = {
      [](LiveWindow&) {},
      [](LiveWindow& t) { t.run()->series().ToggleAutoCapture(); },
      [](LiveWindow& t) { t.run()->ToggleRecord(); },
      [](LiveWindow& t) { t.run()->recordings().ToggleBatchRecord(); },
      [](LiveWindow& t) {
        t.pane.still = t.camera.lose_stills = true;
        t.run()->snaps().CaptureImage();
        t.pane.still = false;
      },
      [](LiveWindow& t) { t.run()->exposure_changed(5'000'000); },
      [](LiveWindow& t) { t.run()->set_resolution(1, false); },
      [](LiveWindow& t) { t.camera.lose(); },
  };
  for (const Do start : cases) {
    const int closed = camera.closed;
    open();
    frame();
    start(*this);
    QMdiSubWindow* const window = shell.area.subWindowList().at(0);
    EXPECT_TRUE(window->close());
    EXPECT_EQ(camera.closed, closed + 1);
    EXPECT_EQ(camera_context().mask, 0);
    EXPECT_EQ(camera_context().kind, kSourceNone);
    ASSERT_TRUE(eventually([&] {
      QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
      return !shell.live_window();
    }));
  }
  EXPECT_TRUE(pane.detached_open);  // it always let go before the camera was closed
  // The recording and the batch, to which no frame came.
  ASSERT_TRUE(eventually([&] { return answers.asked.size() == 2; }));
  for (const QString& text : answers.asked) EXPECT_TRUE(text.startsWith(lintavo_string("ids_dovrin_norecording")));
}

TEST_F(LiveWindow, WhatWasDrawnOverItIsSavedBeforeItCloses) {
  g_astro_mode = false;
  open();
  frame();
  const auto close = [&] { return shell.area.subWindowList().at(0)->close(); };
  view().part<Layers>()->drawn = true;
  answers.boxes = {ui::Answer::Cancel};
  EXPECT_FALSE(close());
  answers.files.push_back({.paths = {place.filePath("template.png")}});
  EXPECT_TRUE(save_view(view()));
  EXPECT_EQ(answers.asked.size(), 1);
  EXPECT_TRUE(close());
  EXPECT_EQ(answers.asked.size(), 1);
  ImageFile file;
  std::string error;
  EXPECT_TRUE(Morvessa_Open(place.filePath("template.png").toStdString(), file, error)) << error;
  EXPECT_EQ(file.layers.size(), 3u);
}

// The time-lapse dialog is open while the window closes: it ends, and nothing starts.
TEST_F(LiveWindow, ClosesUnderItsOwnDialog) {
  g_astro_mode = false;
  Setting<QString>{"Auto", "Path"}.write(place.path());
  open();
  frame();
  bool seen = false;
  QTimer::singleShot(0, &shell.area, [&] {
    seen = QApplication::activeModalWidget() != nullptr;
    shell.live_window()->close_now();
  });
  run()->series().ToggleAutoCapture();
  EXPECT_TRUE(seen);
  EXPECT_EQ(camera_context().mask, 0);
  EXPECT_EQ(camera.closed, 1);
}

TEST_F(LiveWindow, ATimeLapseWithoutItsCameraSaysSo) {
  g_astro_mode = false;
  Setting<QString>{"Auto", "Path"}.write(place.path());
  open();
  frame();
  QTimer::singleShot(0, &shell.area, [&] {
    camera.lose();
    EXPECT_TRUE(eventually([&] { return !run()->running(); }));
    auto* const dialog = qobject_cast<QDialog*>(QApplication::activeModalWidget());
    ASSERT_TRUE(dialog);
    dialog->accept();
  });
  run()->series().ToggleAutoCapture();
  EXPECT_EQ(answers.asked, QStringList(lintavo_string("ids_timelapse_nopicture")));
}

// And one without a target goes in none's folder later.
TEST_F(LiveWindow, APictureKeepsTheTargetThatItWasTakenFor) {
  kAstroSubdir.write(SubFolder::Target);
  apply_target_list({"M31", "M42"});
  camera.ExpoTime = 0;
  LiveRun& live = open();
  for (const char* const next : {"M31", "M42"}) {
    frame();
    live.snaps().CaptureImage();
    set_target(next);
  }
  QStringList folders;
  for (const CScopeView* const view : images()) {
    const auto path = MakeCaptureFileName(place.path(), image_to_name(*view, view->info()));
    folders << QDir(place.path()).relativeFilePath(QFileInfo(path.value_or("")).path());
  }
  apply_target_list({});
  EXPECT_EQ(folders, QStringList({".", "M31"}));
}

TEST_F(LiveWindow, OneSourceAtATime) {
  open();
  open_source({"rtsp://somewhere", "rtsp://somewhere", kSourceUrl});
  EXPECT_EQ(answers.asked.size(), 1);
  EXPECT_EQ(run()->source().info().kind, kSourceNative);
  setenv("DOVRIN_SIM_VIDEO", "1", 1);
  refresh_device_list();
  unsetenv("DOVRIN_SIM_VIDEO");
  for (const size_t device : {0, 1}) {  // each brings it to the front
    shell.activate(nullptr);
    choose_device(device);
    EXPECT_EQ(shell.active_view(), &view());
    EXPECT_EQ(answers.asked.size(), 1);
  }
}

}  // namespace
