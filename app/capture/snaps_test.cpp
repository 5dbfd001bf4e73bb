// Tests the pictures that a live window takes: snaps and stills, and the information that comes with them.
#include <gtest/gtest.h>

#include <QApplication>
#include <QRadioButton>
#include <QRegularExpression>
#include <thread>

#include "app/base/capture_names.h"
#include "app/capture/testing_live.h"
#include "app/imagewin/save_image.h"
#include "lintavo/lintavo.h"
#include "platform/clock.h"

namespace capture {
namespace {

TEST_F(LiveWindow, ASnapTakesSelectionCalibrationAndDetailsAlong) {
  g_astro_mode = false;
  LiveRun& live = open();
  magnifications().put({{"10X", 500000, "mm"}}, 0);
  EXPECT_FALSE(live.snaps().CanCaptureImage());  // no frame has come yet
  frame();
  EXPECT_EQ(view().picture_size(), QSize(kWidth, kHeight));
  EXPECT_EQ(shell.live_window()->windowTitle(), "Video [Fake camera]");
  EXPECT_EQ(pane.kinds, std::vector{kSourceNative});
  view().set_selection(QRectF(440, 280, 200, 200));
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
  EXPECT_EQ(pixels.row(pixels.height - 1)[0], 440 % 256);  // a bottom-up image stores its top row last
  EXPECT_EQ(pixels.row(pixels.height - 1)[1], 280 % 256);
  view().set_selection(QRectF(440, 280, 1, 0.25));  // must be ignored: a shaky click can leave such a tiny selection
  live.snaps().CaptureImage();
  ASSERT_EQ(images().size(), 2);
  EXPECT_EQ(images()[1]->picture_size(), QSize(kWidth, kHeight));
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
  camera.HFlip = 1;  // mirroring and turning change only how a raw frame is shown, not its samples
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

// Takes pictures in every way, and changes the settings before each picture is written. The file must still tell how
// the picture's own frame was taken.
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
  // Delivers the frame that is then saved. The pauses separate its time from the times of other frames, so that only
  // this frame's time lies between `before` and `after`.
  const auto shoot = [&] {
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
         camera.ExpoTime = 45'000'000;  // must not count, since the snap takes the frame that shoot() has sent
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
         camera.ExpoTime = 45'000'000;  // the exposure time changes while the message about the still is waiting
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
    // Changes all settings now, as if the user had continued to work while the file is written. The file must still get
    // the settings with which its picture was taken.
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
    EXPECT_GE(began, before.addMSecs(-10));  // an image has the time at which its exposure of 10 ms began
    EXPECT_LE(began, after.addMSecs(-10));
    for (const QString& name : files()) QFile::remove(place.filePath(name));
    close_camera();
  }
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

// The user chooses raw snaps when a frame has already come. If that frame was triggered, it can still be saved as raw.
// If it came in video mode, it has no raw samples, and the user is told so.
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

// The target changes after a picture was taken. The picture is saved in the folder of the target for which it was
// taken, or in no target's folder if there was no target.
TEST_F(LiveWindow, APictureKeepsTheTargetThatItWasTakenFor) {
  kAstroSubdir.write(SubFolder::Target);
  apply_target_list({"M31", "M42"});
  camera.ExpoTime = 0;
  LiveRun& live = open();
  for (const char* const next : {"M31", "M42"}) {
    frame();
    live.snaps().CaptureImage();
    // The program compares the time of the frame with the time at which the target changed, in whole milliseconds. So
    // the two times must differ by more than one millisecond.
    std::this_thread::sleep_for(std::chrono::milliseconds(2));
    set_target(next);
    std::this_thread::sleep_for(std::chrono::milliseconds(2));
  }
  QStringList folders;
  for (const CScopeView* const view : images()) {
    const auto path = MakeCaptureFileName(place.path(), image_to_name(*view, view->info()));
    folders << QDir(place.path()).relativeFilePath(QFileInfo(path.value_or("")).path());
  }
  apply_target_list({});
  EXPECT_EQ(folders, QStringList({".", "M31"}));
}

}  // namespace
}  // namespace capture
