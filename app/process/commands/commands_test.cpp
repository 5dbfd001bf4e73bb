#include <gmock/gmock.h>

#include <QLineEdit>
#include <QScreen>
#include <QTest>
#include <atomic>
#include <thread>

#include "app/base/app_state.h"
#include "app/base/units.h"
#include "app/bitmap/engine.h"
#include "app/process/commands/live_preview.h"
#include "app/process/commands/module.h"
#include "app/process/commands/testing.h"
#include "app/process/cvtools/opencv_run.h"
#include "lintavo/lintavo.h"
#include "platform/event.h"
#include "ui/ask.h"
#include "ui/testing.h"

using testing::ElementsAre;
using testing_dib::bytes_of;

namespace {

struct ImageCommands : CommandTest {
  ImageCommands() : CommandTest(commands_module()) {}
};

// Notes how far the shapes on the picture move; may stand for a count, or for a source with frames.
struct Witness : ViewPart {
  void image_changed(const ImageChange& change) override { at = {at.x - change.moved.x, at.y - change.moved.y}; }
  bool edits_image() const override { return counting; }
  bool can_grab() const override { return true; }
  std::vector<uint8_t> save() const override { return {1}; }
  Point32 at;
  bool counting = false;
};
Witness& add_witness(CScopeView& view) {
  std::vector<std::unique_ptr<ViewPart>> parts;
  parts.push_back(std::make_unique<Witness>());
  view.add_parts(std::move(parts));
  return *view.part<Witness>();
}

}  // namespace

TEST_F(ImageCommands, change_the_picture_and_can_be_undone) {
  const struct {
    Cmd command;
    const char *result, *name;
  } cases[] = {
      {Cmd::Rotate90, "41/52/63", "Rotate: 90°"},      {Cmd::Rotate180, "654/321", "Rotate: 180°"},
      {Cmd::Rotate270, "36/25/14", "Rotate: 270°"},    {Cmd::FlipHorizontal, "321/654", "Flip Horizontal"},
      {Cmd::FlipVertical, "456/123", "Flip Vertical"}, {Cmd::Invert, ";:9/876", "Invert"},  // 255 - 20 x digit
      {Cmd::GrayScale, "123/456", "Gray Scale"},
  };
  CScopeView& view = open(picture_of("123/456"));
  const auto before = bytes_of(view.image());
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    run(view, c.command);
    EXPECT_EQ(digits_of(view.image()), c.result);
    EXPECT_THAT(names(view), ElementsAre("Open", c.name));
    EXPECT_TRUE(view.image_modified());
    undo(view);
    EXPECT_EQ(bytes_of(view.image()), before);
  }
  redo(view);
  EXPECT_EQ(view.image().bits(), 8);
  EXPECT_EQ(state(view, Cmd::GrayScale), State::Disabled);  // is grey
}

TEST_F(ImageCommands, auto_level_and_contrast_cut_what_the_user_has_set) {
  write_setting("Brenlow/Adjust", "low_level", 5000);  // counts as 999: a tenth, nearly
  write_setting("Brenlow/Adjust", "high_contrast", 900);
  const std::string dark = "0", most(10, '5'), bright = "9";
  CScopeView& view = open(picture_of(dark + most + most + bright));
  run(view, Cmd::AutoLevel);
  EXPECT_EQ(testing_dib::colour_of(view.image(), 1, 0).r, 0);
  undo(view);
  run(view, Cmd::AutoContrast);
  EXPECT_EQ(testing_dib::colour_of(view.image(), 1, 0).r, 255);
  EXPECT_THAT(names(view), ElementsAre("Open", "Auto Contrast"));
}

TEST_F(ImageCommands, crop_takes_the_shapes_along) {
  const struct {
    QRectF selection;
    const char* result;
    Point32 moved;
  } cases[] = {
      {{QPointF(1.4, 0), QPointF(3.4, 2)}, "23/67", {-1, 0}},
      {{QPointF(1.6, 1), QPointF(9, 7)}, "78/01", {-2, -1}},  // beyond the picture
      {{QPointF(1, 0), QPointF(2.2, 2)}, nullptr, {}},        // one column is not enough
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.selection.left());
    CScopeView& view = open(picture_of("1234/5678/8901"));
    Witness& shapes = add_witness(view);
    EXPECT_EQ(state(view, Cmd::Crop), State::Disabled);
    view.set_selection(c.selection);
    const auto before = bytes_of(view.image());
    run(view, Cmd::Crop);
    if (!c.result) {
      EXPECT_EQ(bytes_of(view.image()), before);
      EXPECT_FALSE(view.image_modified() || view.layers_modified());
      continue;
    }
    EXPECT_EQ(digits_of(view.image()), c.result);
    EXPECT_FALSE(view.selection());
    EXPECT_TRUE(view.layers_modified());
    EXPECT_EQ(shapes.at, c.moved);
    run(view, Cmd::Invert);
    const auto inverted = bytes_of(view.image());
    undo(view), undo(view);
    EXPECT_EQ(bytes_of(view.image()), before);
    EXPECT_EQ(shapes.at, Point32{});
    redo(view), redo(view);
    EXPECT_EQ(bytes_of(view.image()), inverted);
    EXPECT_EQ(shapes.at, c.moved);
  }
}

TEST_F(ImageCommands, crop_in_a_live_window_captures) {
  CScopeView& view = shell.new_frame(Live)->view();
  add_witness(view);
  view.set_picture({40, 30}, [](QPainter&, const ViewMap&) {});
  run(view, Cmd::Crop);
  EXPECT_THAT(shell.commands, ElementsAre());
  view.set_selection(QRectF(1, 1, 9, 9));
  run(view, Cmd::Crop);
  EXPECT_THAT(shell.commands, ElementsAre(Cmd::CaptureImage));
}

TEST_F(ImageCommands, are_off_while_a_count_holds_the_picture) {
  CScopeView& view = open(picture_of("12/34"));
  add_witness(view).counting = true;
  view.set_selection(QRectF(0, 0, 2, 2));
  for (const Command& c : module.commands) EXPECT_EQ(state(view, c.id), State::Disabled) << c.text.key;
}

TEST_F(ImageCommands, resolution_calibrates_without_an_undo_entry) {
  load_unit_file({});
  CScopeView& view = open(picture_of("12/34"));
  const auto enter = [&](const char* text) {
    run(view, Cmd::Resolution, [&](ui::Dialog& dialog) {
      auto* const value = ui::control<QLineEdit>(dialog, "value");
      value->selectAll();
      QTest::keyClicks(value, text);
      dialog.accept();
    });
  };
  enter("0.25");  // in a micrometre
  EXPECT_EQ(view.calibration(), 250000);
  EXPECT_EQ(view.image().resolution(), (Point32{250000, 250000}));
  EXPECT_TRUE(view.image_modified());
  EXPECT_THAT(names(view), ElementsAre("Open"));
  view.set_saved(true, true);
  enter("0.25");
  EXPECT_FALSE(view.image_modified());
}

TEST_F(ImageCommands, a_newer_preview_replaces_the_one_that_waits) {
  CScopeView& view = open(picture_of("11/11"));
  ImageEdit edit(view);
  QWidget dialog;
  LivePreview preview(edit, &dialog);
  std::atomic<int> under_way{0}, most{0}, runs{0};
  platform::Event started(false), go(false);
  const auto request = [&](int amount) {
    preview.show([&, amount](PackedDib& image) {
      most = std::max<int>(most, ++under_way);
      if (++runs == 1) started.set(), go.wait();
      --under_way;
      return dib_brightness(image, amount);
    });
  };
  request(150);
  started.wait();
  for (const int amount : {10, 20, 30, 255}) request(amount);
  EXPECT_EQ(digits_of(view.image()), "11/11");  // nobody waits for the first
  go.set();
  ASSERT_TRUE(QTest::qWaitFor([&] { return runs == 2 && testing_dib::colour_of(view.image(), 0, 0).r == 255; }, 60000))
      << runs;
  EXPECT_EQ(most, 1);
  // OK presses while more is to come: exactly the last one counts, from the picture before.
  request(70), request(80), request(-255);
  std::string accepted;
  preview.when_shown([&] { accepted = digits_of(view.image()); });
  ASSERT_TRUE(QTest::qWaitFor([&] { return !accepted.empty(); }, 60000));
  EXPECT_EQ(accepted, "00/00");
}

TEST_F(ImageCommands, a_preview_is_stopped_by_the_next_and_by_cancel_and_only_true_failures_are_told) {
  CScopeView& view = open(picture_of("11/11"));
  const ui::Answers answers;
  ImageEdit edit(view);
  QWidget dialog;
  std::atomic<int> begun{0}, ended{0};
  const auto endless = [&](PackedDib&) {
    ++begun;
    const ToolStatus status = run_opencv([] {
      for (;; std::this_thread::yield()) stop_if_cancelled();
    });
    ++ended;
    return status;
  };
  const auto wait_for = [](const auto& condition) { ASSERT_TRUE(QTest::qWaitFor(condition, 60000)); };
  {
    LivePreview preview(edit, &dialog);
    preview.show_tool(endless);
    wait_for([&] { return begun == 1; });
    preview.show_tool([](PackedDib&) { return kToolNoMemory; });
    wait_for([&] { return !answers.asked.empty(); });
    preview.when_shown([] { FAIL(); });  // OK tries again
    wait_for([&] { return answers.asked.size() == 2; });
    preview.show_tool([](PackedDib&) { return kToolFailed; });
    wait_for([&] { return answers.asked.size() == 3; });
    preview.show_tool(endless);
    wait_for([&] { return begun == 2; });
  }
  wait_for([&] { return ended == 2; });
  const QString memory = lintavo_string("ids_memory");
  EXPECT_THAT(answers.asked, ElementsAre(memory, memory, lintavo_string("ids_action_failed")));
}

TEST_F(ImageCommands, a_dialog_stands_clear_of_the_picture_where_there_is_room) {
  CScopeView& view = open(picture_of("11/11"));
  view.frame()->window()->setGeometry(20, 40, 300, 200);
  QDialog dialog;
  dialog.setFixedSize(200, 100);
  place_beside_picture(dialog, view);
  EXPECT_FALSE(dialog.geometry().intersects(QRect(view.mapToGlobal(QPoint()), view.size())));
  EXPECT_TRUE(view.screen()->availableGeometry().contains(dialog.geometry()));
}
