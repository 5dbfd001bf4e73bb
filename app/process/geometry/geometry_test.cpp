#include <gmock/gmock.h>

#include <QAbstractButton>
#include <QComboBox>
#include <QLineEdit>
#include <QTest>

#include "app/base/setting.h"
#include "app/base/units.h"
#include "app/imagewin/testing_source.h"
#include "app/measure/layers_part.h"
#include "app/measure/module.h"
#include "app/process/edit/testing_commands.h"
#include "app/process/geometry/module.h"
#include "imaging/bitmap/engine.h"
#include "lintavo/lintavo.h"
#include "ui/ask.h"
#include "ui/testing_ui.h"

using testing::ElementsAre;
using testing_dib::bytes_of;
using testing_dib::random_image;

namespace {

struct ImageCommands : CommandTest {
  ImageCommands() : CommandTest(geometry_module()) {}
  ui::Answers answers;
};

// Records where the commands move the point (0, 0) of the picture. Shapes on the picture move in the same way.
struct Witness : ViewPart {
  void image_changed(const ImageChange& change) override { at = change.moved.map(at); }
  QPointF at;
};
Witness& add_witness(CScopeView& view) {
  std::vector<std::unique_ptr<ViewPart>> parts;
  parts.push_back(std::make_unique<Witness>());
  view.add_parts(std::move(parts));
  return *view.part<Witness>();
}

void click(ui::Dialog& dialog, const char* button) {
  ui::control<QAbstractButton>(dialog, button)->click();
}
void type(ui::Dialog& dialog, const char* name, const char* text) {
  QTest::keyClick(ui::control(dialog, name), Qt::Key_A, Qt::ControlModifier);
  QTest::keyClicks(ui::control(dialog, name), text);
}

}  // namespace

TEST_F(ImageCommands, change_the_picture_and_can_be_undone) {
  const struct {
    Cmd command;
    const char *result, *name;
  } cases[] = {
      {Cmd::Rotate90, "41/52/63", "Rotate: 90°"},      {Cmd::Rotate180, "654/321", "Rotate: 180°"},
      {Cmd::Rotate270, "36/25/14", "Rotate: 270°"},    {Cmd::FlipHorizontal, "321/654", "Flip Horizontal"},
      {Cmd::FlipVertical, "456/123", "Flip Vertical"},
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
}

TEST_F(ImageCommands, crop_takes_the_shapes_along) {
  const struct {
    QRectF selection;
    const char* result;
    QPointF moved;
  } cases[] = {
      {{QPointF(1.4, 0), QPointF(3.4, 2)}, "23/67", {-1, 0}},
      {{QPointF(1.6, 1), QPointF(9, 7)}, "78/01", {-2, -1}},  // the selection reaches beyond the picture
      {{QPointF(1, 0), QPointF(2.2, 2)}, nullptr, {}},        // a selection of one column is too small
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
      EXPECT_FALSE(view.image_modified());
      continue;
    }
    EXPECT_EQ(digits_of(view.image()), c.result);
    EXPECT_FALSE(view.selection());
    EXPECT_EQ(shapes.at, c.moved);
    run(view, Cmd::FlipVertical);
    const auto flipped = bytes_of(view.image());
    const QPointF flipped_at = shapes.at;
    undo(view), undo(view);
    EXPECT_EQ(bytes_of(view.image()), before);
    EXPECT_EQ(shapes.at, QPointF());
    redo(view), redo(view);
    EXPECT_EQ(bytes_of(view.image()), flipped);
    EXPECT_EQ(shapes.at, flipped_at);
  }
}

TEST_F(ImageCommands, the_selection_stays_on_what_it_frames) {
  const auto scale = [](ui::Dialog& dialog) { type(dialog, "width", "4"), click(dialog, "ok"); };
  const auto askew = [](ui::Dialog& dialog) { type(dialog, "angle", "30"), click(dialog, "ok"); };
  const struct {
    Cmd command;
    // Pixels in the selection after the command; null if the selection vanishes, since it would lie at an angle.
    const char* framed;
    std::function<void(ui::Dialog&)> use = {};
    const char* picture = "1234/5678";
  } cases[] = {
      {Cmd::Rotate90, "73/84"},
      {Cmd::Rotate180, "87/43"},
      {Cmd::Rotate270, "48/37"},
      {Cmd::FlipHorizontal, "43/87"},
      {Cmd::FlipVertical, "78/34"},
      {Cmd::Scale, "34/78", scale, "11223344/11223344/55667788/55667788"},
      {Cmd::RotateArbitrary, nullptr, askew},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.framed ? c.framed : "askew");
    CScopeView& view = open(picture_of(c.picture));
    const double half = view.picture_size().width() / 2.0;
    const QRectF selection(half, 0, half, half);
    view.set_selection(selection);
    c.use ? run(view, c.command, c.use) : run(view, c.command);
    ASSERT_EQ(view.selection().has_value(), c.framed != nullptr);
    if (!c.framed) continue;
    undo(view);
    EXPECT_EQ(view.selection(), selection);
    redo(view);
    run(view, Cmd::Crop);
    EXPECT_EQ(digits_of(view.image()), c.framed);
  }
}

struct MeasuredPicture : CommandTest {
  MeasuredPicture() : CommandTest(geometry_module(), measure_module().parts) {}
};

TEST_F(MeasuredPicture, keeps_its_measurements_on_their_objects) {
  using namespace measure;
  load_unit_file({});
  units().choose(4);  // chooses micrometres
  const auto near = [](int x, int y, int px, int py) { return std::abs(x - px) < 8 && std::abs(y - py) < 8; };
  const PackedDib two_dots = testing_dib::make24(400, 200, [&](int x, int y) {
    const int v = near(x, 199 - y, 31, 40) || near(x, 199 - y, 292, 40) ? 0 : 255;
    return testing_dib::Colour{v, v, v};
  });
  CScopeView& view = *shell.open_image({.image = two_dots, .calibration = 5e6});
  CLayerSet& set = view.part<LayersPart>()->set();
  set.EnsureLayer();
  const auto draw = [&](int sub_kind, PointD from, PointD to) {
    auto shape = make_shape(kKindRectangle, sub_kind);
    shape->StartAt(from);
    shape->AddCreatePoint(to);
    set.AddShape(std::move(shape));
  };
  draw(RectLine, {31, 40}, {292, 40});
  draw(RectVerticalLine, {50, 60}, {50, 100});
  draw(RectRectangle, {20, 30}, {50, 50});
  const auto shape = [&](size_t i) -> Shape& { return *set.current()->shapes.at(i); };
  const auto check = [&](const std::string& after) {
    EXPECT_EQ(cell_text(shape(0), kColumnLength), "52.20") << after;
    for (const PointD& end : shape(0).points) {
      const int row = view.image().height() - 1 - static_cast<int>(end.y);
      EXPECT_LT(testing_dib::colour_of(view.image(), static_cast<int>(end.x), row).r, 50) << after;
    }
  };
  const QString sides = cell_text(shape(2), kColumnArea);
  const auto drawn = shape(0).points, drawn_box = shape(2).points;
  check("nothing");
  run(view, Cmd::Scale, [](ui::Dialog& dialog) { type(dialog, "width", "200"), click(dialog, "ok"); });
  check("Scale");
  for (const Cmd command : {Cmd::FlipHorizontal, Cmd::Rotate90, Cmd::FlipVertical, Cmd::Rotate180, Cmd::Rotate270}) {
    run(view, command);
    check(names(view).back());
  }
  run(view, Cmd::Rotate90);
  shape(1).MoveHandleTo(2, {90, 30}, false);  // the line is level now
  EXPECT_EQ(shape(1).points[0].y, shape(1).points[1].y);
  run(view, Cmd::RotateArbitrary, [](ui::Dialog& dialog) { type(dialog, "angle", "33.3"), click(dialog, "ok"); });
  check("Rotate");
  EXPECT_EQ(cell_text(shape(2), kColumnArea), sides);
  while (view.history().current() > 0) {
    undo(view);
    check("undo");
  }
  EXPECT_EQ(shape(0).points, drawn);
  EXPECT_EQ(shape(2).points, drawn_box);
  // Goes to the last entry, and so redoes all steps at once.
  view.undo_to(static_cast<int>(view.history().entries().size()) - 1);
  check("redo");
  view.undo_to(0);
  EXPECT_EQ(shape(2).points, drawn_box);
  units().choose(0);
}

TEST_F(MeasuredPicture, has_no_scale_while_it_is_stretched) {
  CScopeView& view =
      *shell.open_image({.image = plain(100, 64, 0), .info = {.pixel_x = 2, .pixel_y = 2}, .calibration = 5e6});
  const auto resize = [&](const char* width, const char* height) {
    run(view, Cmd::Scale, [=](ui::Dialog& dialog) {
      if (height) click(dialog, "constrain");
      EXPECT_EQ(ui::control(dialog, "note")->isHidden(), !height);
      type(dialog, "width", width);
      if (height) type(dialog, "height", height);
      click(dialog, "ok");
    });
  };
  // With the width alone given, the height follows and becomes 21 pixels. The proportions change only by rounding, so
  // the picture must still have a scale.
  resize("33", nullptr);
  EXPECT_NEAR(view.calibration(), 5e6 * 0.33, 1);
  resize("20", "21");
  EXPECT_EQ(view.calibration(), 0);
  EXPECT_FLOAT_EQ(view.info().pixel_x, 2 * 100.f / 20);
  EXPECT_FLOAT_EQ(view.info().pixel_y, 2 * 64.f / 21);
  undo(view);
  EXPECT_NEAR(view.calibration(), 5e6 * 0.33, 1);
  undo(view);
  EXPECT_NEAR(view.calibration(), 5e6, 1);
  view.undo_to(2);
  EXPECT_EQ(view.calibration(), 0);
}

TEST_F(ImageCommands, crop_in_a_live_window_captures) {
  CScopeView& view = shell.new_frame(Live)->view();
  std::vector<std::unique_ptr<ViewPart>> parts;
  parts.push_back(std::make_unique<FakeSource>());
  view.add_parts(std::move(parts));
  view.set_picture({40, 30}, [](QPainter&, const ViewMap&) {});
  run(view, Cmd::Crop);
  EXPECT_THAT(shell.commands, ElementsAre());
  view.set_selection(QRectF(1, 1, 9, 9));
  run(view, Cmd::Crop);
  EXPECT_THAT(shell.commands, ElementsAre(Cmd::CaptureImage));
}

TEST_F(ImageCommands, are_off_while_a_count_holds_the_picture) {
  struct Count : ViewPart, ViewCount {
    bool edits_image() const override { return true; }
    bool holds_history() const override { return false; }
    void keep_cuts(int) override {}
    void remove_cuts(std::span<const int>) override {}
  };
  CScopeView& view = open(picture_of("12/34"));
  std::vector<std::unique_ptr<ViewPart>> parts;
  parts.push_back(std::make_unique<Count>());
  view.add_parts(std::move(parts));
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
  enter("0.25");  // this means 0.25 pixels per micrometre
  EXPECT_EQ(view.calibration(), 250000);
  EXPECT_EQ(view.image().resolution(), Point32{});
  EXPECT_TRUE(view.image_modified());
  EXPECT_THAT(names(view), ElementsAre("Open"));
  EXPECT_EQ(units().slot(), 0);
  view.set_saved(true, true);
  enter("0.25");
  EXPECT_FALSE(view.image_modified());

  PackedDib dots = picture_of("12/34");
  dots.set_resolution({250000, 250000});
  // The dialog proposes a scale that follows from the file's resolution. That scale counts only after the user has
  // typed it.
  CScopeView& scanned = open(dots);
  EXPECT_EQ(scanned.calibration(), 0);
  run(scanned, Cmd::Resolution, [](ui::Dialog& dialog) {
    auto* const value = ui::control<QLineEdit>(dialog, "value");
    value->selectAll();
    QTest::keyClicks(value, value->text());
    dialog.ok_button()->click();
  });
  EXPECT_EQ(scanned.calibration(), 250000);
}

TEST_F(ImageCommands, rotate_and_scale_leave_one_call_of_the_engine_and_cancel_nothing) {
  const struct {
    Cmd command;
    std::function<void(ui::Dialog&)> use;
    Change expected;
    const char* name;
  } cases[] = {
      {Cmd::RotateArbitrary, [](ui::Dialog& d) { type(d, "angle", "30"), click(d, "counter_clockwise"); },
       [](PackedDib& image) { return dib_rotate(image, -30, kDibBilinear); }, "Rotate Counterclockwise: 30.00°"},
      {Cmd::Scale, [](ui::Dialog& d) { type(d, "width", "20"); },
       [](PackedDib& image) { return dib_resize(image, 20, 15, kDibBicubic); }, "Scale Image: 20 × 15"},
      {Cmd::Scale, [](ui::Dialog& d) { click(d, "constrain"), type(d, "height", "50"); },
       [](PackedDib& image) { return dib_resize(image, 32, 50, kDibBicubic); }, "Scale Image: 32 × 50"},
  };
  for (const int bits : {1, 4, 8, 24}) {
    const PackedDib original = random_image(32, 24, bits);
    CScopeView& view = open(original);
    for (const auto& c : cases) {
      SCOPED_TRACE(testing::Message() << c.name << " at " << bits);
      run(view, c.command, [&](ui::Dialog& dialog) { c.use(dialog), dialog.reject(); });
      EXPECT_EQ(bytes_of(view.image()), bytes_of(original));
      EXPECT_EQ(view.history().current(), 0);
      run(view, c.command, [&](ui::Dialog& dialog) { c.use(dialog), click(dialog, "ok"); });
      PackedDib expected = original;
      EXPECT_EQ(c.expected(expected), Result::Done);
      EXPECT_EQ(testing_dib::values_of(view.image()), testing_dib::values_of(expected));
      EXPECT_THAT(names(view), ElementsAre("Open", c.name));
      undo(view);
    }
  }
}

TEST_F(ImageCommands, the_window_closes_under_a_dialog) {
  for (const Cmd command : {Cmd::RotateArbitrary, Cmd::Scale}) {
    CScopeView& view = open(random_image(9, 9, 8));
    run(view, command, [&](ui::Dialog&) { delete view.frame()->parentWidget(); });
  }
}

TEST_F(ImageCommands, scale_keeps_lengths_true_and_refuses_what_is_no_size) {
  CScopeView& view = *shell.open_image({.image = random_image(100, 75, 8), .calibration = 1e6});
  Setting<int>{"Brenlow/ImageScale", "Method"}.write(-3);
  run(view, Cmd::Scale, [&](ui::Dialog& dialog) {
    auto* const method = ui::control<QComboBox>(dialog, "method");
    EXPECT_EQ(method->currentIndex(), 0);
    type(dialog, "width", "101");
    method->setCurrentIndex(1);
    for (const char* wrong : {"70000", "0", "x"}) type(dialog, "width", wrong), click(dialog, "ok");
    click(dialog, "reset");
    EXPECT_FALSE(dialog.ok_button()->isEnabled());
    type(dialog, "height", "10");
    click(dialog, "ok");
  });
  EXPECT_EQ(answers.asked, QStringList(3, lintavo_string("ids_pd_invalidheight")));
  EXPECT_EQ(view.picture_size(), QSize(13, 10));
  EXPECT_DOUBLE_EQ(view.calibration(), 13e4);
  EXPECT_EQ(settings_section("Brenlow/ImageScale").dword("Method"), 1u);
  undo(view);
  EXPECT_DOUBLE_EQ(view.calibration(), 1e6);

  answers.asked.clear();  // the next commands change nothing, and must not tell the user that memory is short
  run(view, Cmd::Scale, [](ui::Dialog& dialog) { type(dialog, "width", "100"), click(dialog, "ok"); });
  run(view, Cmd::RotateArbitrary, [](ui::Dialog& dialog) {
    for (const char* angle : {"1e50", "720"}) type(dialog, "angle", angle), click(dialog, "ok");
  });
  EXPECT_EQ(view.history().current(), 0);
  EXPECT_THAT(answers.asked, ElementsAre(lintavo_string("ids_inputv")));
}
