// Tests the trigger: its state machine with a simulated clock, and its group in the pane.
#include <QSlider>

#include "app/capture/panel/testing_pane.h"
#include "app/capture/panel/trigger_machine.h"
#include "ui/number_box.h"

namespace panel {
namespace {

using enum TriggerState;
using Counts = std::vector<int>;
constexpr uint32_t kSingleFrames = ZENTRIX_FLAG_TRIGGER | ZENTRIX_FLAG_TRIGGER_SINGLE;

struct Machine : testing::Test {
  void begin(uint32_t flags, TriggerMode mode = TriggerMode::Software) {
    CameraContext context{.kind = kSourceNative, .camera = {.zentrix = &camera}};
    context.model.flags = flags;
    machine.attach(context);
    machine.set_mode(mode);
    camera.triggers.clear();
  }
  SetCameraFake camera;
  FakeWindow window;
  uint64_t now = 0;
  TriggerMachine machine{[this] { return now; }};
};

TEST_F(Machine, TriggersOfEachAction) {
  const struct {
    uint32_t flags;
    TriggerState action;
    // The expected arguments of all calls of Trigger(). Four frames are sent, of which the second is lost; then the
    // action is stopped.
    Counts triggers;
    TriggerState after_frames;
  } cases[] = {{ZENTRIX_FLAG_TRIGGER, Single, {1}, Idle},
               {ZENTRIX_FLAG_TRIGGER, Sequence, {1, 1, 1, 1}, Idle},
               {ZENTRIX_FLAG_TRIGGER, Loop, {0xFFFF, 0}, Loop},
               {ZENTRIX_FLAG_TRIGGER, Recording, {0xFFFF, 0}, Recording},
               {kSingleFrames, Loop, {1, 1, 1, 1, 1, 0}, Loop}};
  for (const auto& c : cases) {
    begin(c.flags);
    machine.start(c.action, {4000000, 250}, 3);
    EXPECT_EQ(window.exposures.back(), 4000000u);
    for (const bool arrived : {true, false, true, true}) machine.OnFrameArrived(arrived);
    EXPECT_EQ(machine.status().state, c.after_frames);
    machine.stop();
    EXPECT_EQ(camera.triggers, c.triggers);
    EXPECT_EQ(window.exposures.back(), 0u);
  }
  EXPECT_EQ(camera.trigger_time, 4000000u);
  EXPECT_EQ(camera.ExpoAGain, 250);
}

TEST_F(Machine, AnOverdueTriggerIsSentAgain) {
  const std::pair<uint32_t, uint64_t> limits[] = {{500, 5000}, {250000000, 255000}, {300000000, 306000}};
  for (const bool dark_field : {false, true}) {
    for (const auto& [time, limit] : limits) {
      begin(ZENTRIX_FLAG_TRIGGER);
      dark_field ? machine.start_dark_field({time, 100}) : machine.start(Single, {time, 100});
      now += limit;
      machine.watch();
      EXPECT_EQ(camera.triggers.size(), 1u);
      ++now;
      machine.watch();
      machine.watch();
      EXPECT_EQ(camera.triggers.size(), 2u);
    }
  }
}

TEST_F(Machine, AnExternalTriggerStaysArmed) {
  begin(ZENTRIX_FLAG_TRIGGER, TriggerMode::External);
  machine.start(Armed, {1000, 100}, 2);
  for (int i = 0; i < 3; ++i) machine.OnFrameArrived(true);
  now += 100000;
  machine.watch();
  machine.restarted();
  EXPECT_EQ(machine.status().state, Armed);
  EXPECT_EQ(camera.triggers, Counts{1});
}

constexpr char kGroup[] = "CCameraTriggerDlg";

struct TriggerGroup : Pane {
  void enter_trigger_mode(uint32_t flags = ZENTRIX_FLAG_TRIGGER) {
    attach(camera, flags);
    push(kGroup, "trigger_mode");
  }
  std::vector<std::string> enabled() {
    std::vector<std::string> names;
    for (const char* name : {"record", "video_mode", "auto_exposure", "gain", "source", "seconds", "single", "loop",
                             "sequence", "count", "options"}) {
      if (at(kGroup, name)->isEnabled()) names.push_back(name);
    }
    return names;
  }
  using Names = std::vector<std::string>;
  SetCameraFake& camera = new_camera();
};

TEST_F(TriggerGroup, WhatCanBeUsedInEachState) {
  attach(camera, ZENTRIX_FLAG_TRIGGER | ZENTRIX_FLAG_BITDEPTH12);
  EXPECT_EQ(enabled(), (Names{"record", "video_mode", "auto_exposure"}));
  EXPECT_EQ(window.rects[window.rects.size() - 4], std::pair(CameraRect::Exposure, true));
  push(kGroup, "trigger_mode");
  EXPECT_EQ(window.rects.back(), std::pair(CameraRect::Exposure, false));
  EXPECT_EQ(enabled(), (Names{"record", "video_mode", "gain", "source", "seconds", "single", "loop", "sequence",
                              "count", "options"}));
  SetCameraFlag(true, kFlagDarkField);
  EXPECT_EQ(enabled(), Names{"gain"});
  SetCameraFlag(false, kFlagDarkField);

  push(kGroup, "loop");
  EXPECT_EQ(enabled(), (Names{"video_mode", "source", "loop"}));
  EXPECT_EQ(at<QPushButton>(kGroup, "loop")->text(), "Stop");
  EXPECT_FALSE(at("CCameraRotateDlg", "angle180")->isEnabled() || at("CCameraBitDepthDlg", "high_depth")->isEnabled());
  pane->RebuildGroups();  // builds the groups anew, as after a change in the preferences; the loop must go on
  EXPECT_EQ(pane->trigger().state, Loop);

  choose(at<QComboBox>(kGroup, "source"), 1);
  EXPECT_EQ(camera.option(ZENTRIX_OPTION_TRIGGER), 2);
  EXPECT_EQ(pane->trigger().state, Armed);
  EXPECT_EQ(enabled(), (Names{"video_mode", "gain", "source", "seconds", "sequence", "count", "options"}));
  EXPECT_EQ(at<QPushButton>(kGroup, "loop")->text(), "Loop");
  tell_camera(Notice::SourceLost);
  EXPECT_EQ(pane->trigger().state, Idle);

  enter_trigger_mode(kSingleFrames);  // the pane still expects external triggers, as chosen above
  EXPECT_EQ(enabled(), (Names{"video_mode", "gain", "source", "seconds", "options"}));
  enter_trigger_mode(ZENTRIX_FLAG_TRIGGER_SOFTWARE);
  EXPECT_EQ(pane->trigger().mode, TriggerMode::Software);
  EXPECT_FALSE(at(kGroup, "source")->isEnabled());
  AttachCamera({});
  EXPECT_EQ(enabled(), Names{});
}

TEST_F(TriggerGroup, VideoKeepsItsExposureAndTheGainWaitsForAnAction) {
  camera.ExpoTime = 30000;
  enter_trigger_mode();
  EXPECT_EQ(camera.video_time, 30000u);
  // The camera now reports the exposure time of triggers, but the pane must go on showing that of video.
  camera.ExpoTime = 4000000;
  at<QSlider>(kGroup, "gain")->setValue(300);
  window.exposures.clear();
  pane->OnCameraEvent(ZENTRIX_EVENT_EXPOSURE);
  EXPECT_TRUE(window.exposures.empty());  // no exposure is running, so there is no countdown
  EXPECT_EQ(at<QPushButton>(kGroup, "time_value")->text(), "30ms");
  EXPECT_EQ(camera.ExpoAGain, 100);
  push(kGroup, "single");
  EXPECT_EQ(camera.ExpoAGain, 300);
  choose(at<QComboBox>(kGroup, "source"), 1);
  // The gain is set at once, since an external trigger may come at any time.
  at<QSlider>(kGroup, "gain")->setValue(200);
  EXPECT_EQ(camera.ExpoAGain, 200);
}

TEST_F(TriggerGroup, WrongEntriesStartNothing) {
  enter_trigger_mode();
  const struct {
    const char *box, *typed, *message;
  } cases[] = {{"seconds", "1,5", "not a valid"}, {"seconds", "11", "0.1ms to 10000ms"},
               {"minutes", "99", "0.1ms to"},     {"seconds", "-1", "not a valid"},
               {"count", "1,5", "whole number."}, {"count", "65535", "1 to 65534"}};
  for (const auto& c : cases) {
    auto* const box = at<ui::NumberBox>(kGroup, c.box);
    const QString before = box->text();
    type(box, c.typed);
    EXPECT_TRUE(answers.asked.isEmpty());  // no message appears while the user is typing
    push(kGroup, "sequence");
    EXPECT_TRUE(std::exchange(answers.asked, {}).value(0).contains(c.message)) << c.typed;
    type(box, before);
  }
  EXPECT_TRUE(camera.triggers.empty());
  EXPECT_EQ(camera.trigger_time, 2000000u);
}

TEST_F(TriggerGroup, TriggersRunAsLongAsTheRecording) {
  enter_trigger_mode();
  window.can_record = false;
  push(kGroup, "record");
  EXPECT_TRUE(camera.triggers.empty());
  window.can_record = true;
  push(kGroup, "record");
  EXPECT_EQ(pane->trigger().state, Recording);
  EXPECT_EQ(enabled(), Names{"record"});
  push(kGroup, "record");
  push(kGroup, "record");
  SetCameraFlag(false, kFlagRecording);  // as when the recording reaches its limit; the triggers must end, too
  EXPECT_EQ(camera.triggers, (Counts{0xFFFF, 0, 0xFFFF, 0}));
}

}  // namespace
}  // namespace panel
