// Tests batches of recordings of a live window.
#include <gtest/gtest.h>

#include "app/capture/testing_live.h"

namespace capture {
namespace {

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

  // A new batch can't write its first file into this folder, so it ends at once and tells the user.
  kRecordFolder.write("/dev/null/none");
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
  live.set_resolution(1, false);  // the recording fails, since its file can't take frames of another size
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

}  // namespace
}  // namespace capture
