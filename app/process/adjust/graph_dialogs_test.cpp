#include <gmock/gmock.h>

#include <QAbstractButton>
#include <QComboBox>
#include <QLineEdit>
#include <QSpinBox>
#include <QTest>
#include <numeric>
#include <random>

#include "app/process/adjust/curve_control.h"
#include "app/process/adjust/curve_table.h"
#include "app/process/adjust/level_graph.h"
#include "app/process/adjust/module.h"
#include "app/process/edit/testing_commands.h"
#include "app/process/plots/gradient_strip.h"
#include "ui/ask.h"
#include "ui/color_button.h"
#include "ui/testing_ui.h"

using testing::ElementsAre;
using testing_dib::bytes_of;
using testing_dib::Colour;
using testing_dib::random_image;

namespace {

struct GraphDialogs : CommandTest {
  GraphDialogs() : CommandTest(adjust_module()) {}

  static std::vector<uint8_t> bytes_after(PackedDib image, const Change& change) {
    EXPECT_EQ(change(image), Result::Done);
    return bytes_of(image);
  }
  static bool shows(CScopeView& view, const std::vector<uint8_t>& bytes) {
    return QTest::qWaitFor([&] { return bytes_of(view.image()) == bytes; }, 20000);
  }
  ui::Answers answers;
};

void click(ui::Dialog& dialog, const char* button) {
  ui::control<QAbstractButton>(dialog, button)->click();
}
void type(ui::Dialog& dialog, const char* name, const char* text) {
  QTest::keyClick(ui::control(dialog, name), Qt::Key_A, Qt::ControlModifier);
  QTest::keyClicks(ui::control(dialog, name), text);
}
void drag(QWidget* widget, QPoint from, QPoint to) {
  QTest::mousePress(widget, Qt::LeftButton, {}, from);
  QMouseEvent move(QEvent::MouseMove, to, widget->mapToGlobal(to), Qt::NoButton, Qt::LeftButton, {});
  QApplication::sendEvent(widget, &move);
  QTest::mouseRelease(widget, Qt::LeftButton, {}, to);
}
CurveTable table(std::vector<Point32> points) {
  return BuildTable(points);
}
const CurveTable kIdentity = [] {
  CurveTable levels;
  std::iota(levels.begin(), levels.end(), 0);
  return levels;
}();

}  // namespace

TEST(CurveTable, runs_smoothly_through_its_points) {
  EXPECT_EQ(table({{0, 0}, {255, 255}}), kIdentity);
  EXPECT_EQ(table({{0, 0}, {70, 70}, {200, 200}, {255, 255}}), kIdentity);
  const struct {
    std::vector<Point32> points, expected;
    bool rises;
  } cases[] = {
      {{{0, 0}, {128, 180}, {255, 255}},
       {{32, 56}, {64, 106}, {96, 149}, {128, 180}, {160, 206}, {192, 228}, {224, 245}},
       true},
      {{{40, 10}, {200, 240}}, {{0, 10}, {40, 10}, {120, 125}, {200, 240}, {255, 240}}, true},
      {{{0, 0}, {40, 70}, {255, 255}}, {{0, 0}, {4, 8}, {40, 70}, {255, 255}}, true},  // black stays black
      {{{0, 0}, {20, 200}, {60, 40}, {255, 255}}, {{20, 200}, {40, 120}, {60, 40}}, false},
  };
  for (const auto& c : cases) {
    const CurveTable found = table(c.points);
    for (const Point32 p : c.expected) EXPECT_NEAR(found[static_cast<size_t>(p.x)], p.y, 1) << p.x;
    EXPECT_EQ(std::ranges::is_sorted(found), c.rises);
  }
  std::mt19937 random(1);
  for (int round = 0; round < 100; ++round) {  // points may lie a little outside 0..255
    std::vector<Point32> points;
    for (int x = -2; x < 258; x += 5 + static_cast<int>(random() % 90))
      points.push_back({x, static_cast<int>(random() % 260) - 4});
    EXPECT_THAT(table(points), testing::Each(testing::AllOf(testing::Ge(0), testing::Le(255))));
  }
}

TEST(CurveControl, points_come_and_go_and_each_mode_keeps_its_curves) {
  CCurve3Ctrl curves;
  curves.set_channel(kChannelGreen);
  const auto green = [&] { return curves.PrepareTables()[kChannelGreen]; };
  drag(&curves, {102, 155}, {128, 75});
  const CurveTable bent = table({{0, 0}, {128, 180}, {255, 255}});
  EXPECT_EQ(curves.PrepareTables(), (DibCurves{kIdentity, kIdentity, bent, kIdentity}));
  drag(&curves, {131, 200}, {50, 50});  // the drag starts below the point: it doesn't move the point, and adds no other
  EXPECT_EQ(green(), bent);

  curves.set_mode(CCurve3Ctrl::Mode::Freehand);
  drag(&curves, {12, 200}, {20, 100});
  CurveTable drawn = kIdentity;
  for (size_t x = 10; x <= 20; ++x) drawn[x] = 55 + 10 * (static_cast<int>(x) - 10);
  EXPECT_EQ(green(), drawn);
  for (const auto& [from, to] : {std::pair(QPoint(2, 2), QPoint(257, 257)), {{257, 257}, {2, 2}}}) {
    drag(&curves, from, to);
    EXPECT_EQ(green().back(), 0) << "white, too";
    curves.reset();
  }
  drag(&curves, {1, 259}, {900, -50});
  EXPECT_THAT(green(), testing::Each(testing::AllOf(testing::Ge(0), testing::Le(255))));
  curves.reset();
  EXPECT_EQ(green(), kIdentity);

  curves.set_mode(CCurve3Ctrl::Mode::Points);
  EXPECT_EQ(green(), bent);
  drag(&curves, {130, 75}, {247, 75});  // removes the point by dragging it to its neighbour
  EXPECT_EQ(green(), kIdentity);
  drag(&curves, {102, 100}, {100, 100});
  QTest::mouseClick(&curves, Qt::RightButton, {}, {102, 100});
  QTest::mouseClick(&curves, Qt::RightButton, {}, {2, 255});  // only two points are left, which can't be removed
  drag(&curves, {2, 255}, {250, 100});
  EXPECT_EQ(green(), kIdentity);
}

TEST_F(GraphDialogs, curve_previews_from_the_start_and_cancel_returns_to_the_last_apply) {
  const PackedDib original = random_image(37, 23, 24);
  CScopeView& view = open(original);
  const auto through = [&](Point32 p) {
    const DibCurves curves{table({{0, 0}, p, {255, 255}}), kIdentity, kIdentity, kIdentity};
    return bytes_after(original, [&](PackedDib& image) { return dib_apply_curves(image, curves); });
  };
  run(view, Cmd::Curve, [&](ui::Dialog& dialog) {
    drag(ui::control(dialog, "curves"), {102, 155}, {128, 75});
    click(dialog, "apply");
    EXPECT_TRUE(QTest::qWaitFor([&] { return names(view).size() == 2; }, 20000));
    drag(ui::control(dialog, "curves"), {130, 75}, {128, 200});
    EXPECT_TRUE(shows(view, through({128, 55})));
    dialog.reject();
  });
  EXPECT_EQ(bytes_of(view.image()), through({128, 180}));
  EXPECT_THAT(names(view), ElementsAre("Open", "Curve"));
  EXPECT_TRUE(view.image_modified());

  run(view, Cmd::Curve, [&](ui::Dialog& dialog) {
    for (const size_t entries : {3, 4}) {
      click(dialog, "apply");
      EXPECT_TRUE(QTest::qWaitFor([&] { return names(view).size() == entries; }, 20000));
    }
    dialog.accept();
  });
  EXPECT_EQ(names(view).size(), 5u);
}

TEST_F(GraphDialogs, ok_leaves_one_call_of_the_engine_and_cancel_nothing) {
  const auto marker = [](ui::Dialog& dialog, int from, int to) {
    auto* const graph = ui::control<LevelGraph>(dialog, "graph");
    drag(graph, {qRound(graph->x_of(from)), 40}, {qRound(graph->x_of(to)), 40});
  };
  const auto range = [](int low, int high) {
    return [=](PackedDib& image) mutable { return dib_stretch_range(image, low, high); };
  };
  const struct {
    Cmd command;
    std::function<void(ui::Dialog&)> use;
    Change expected;
    const char* name;
  } cases[] = {
      {Cmd::Range, [](ui::Dialog& d) { type(d, "low", "12,5"), type(d, "high", "200"); }, range(12, 200),
       "Range: 12 200"},
      {Cmd::Range, [](ui::Dialog& d) { type(d, "low", "100"), type(d, "high", "20"); }, range(20, 100),
       "Range: 20 100"},
      {Cmd::Range, [](ui::Dialog& d) { type(d, "low", "100"), type(d, "high", "100"), click(d, "invert"); },
       range(100, 101), "Range: 100 101"},
      // The user drags a marker past the other one, and then drags the band as far as the end.
      {Cmd::Range, [&](ui::Dialog& d) { marker(d, 255, 60), marker(d, 0, 160), marker(d, 100, 250); }, range(155, 255),
       "Range: 155 255"},
      {Cmd::Range, [](ui::Dialog& d) { click(d, "best_fit"); },
       [](PackedDib& image) {
         int low, high;
         return dib_auto_range(image, low, high);
       },
       "Range: "},
      {Cmd::Binary, [](ui::Dialog&) {},
       [](PackedDib& image) { return dib_binarize(image, dib_median_threshold(image)); }, "Binary: "},
      {Cmd::Binary, [&](ui::Dialog& d) { type(d, "threshold", "30"), marker(d, 30, 77); },
       [](PackedDib& image) { return dib_binarize(image, 77); }, "Binary: 77"},
  };
  for (const int bits : {1, 4, 8, 24}) {
    const PackedDib original = random_image(32, 24, bits);
    CScopeView& view = open(original);
    for (const auto& c : cases) {
      SCOPED_TRACE(testing::Message() << c.name << " at " << bits);
      run(view, c.command, [&](ui::Dialog& dialog) { c.use(dialog), QTest::qWait(1), dialog.reject(); });
      EXPECT_EQ(bytes_of(view.image()), bytes_of(original));
      EXPECT_EQ(view.history().current(), 0);
      run(view, c.command, [&](ui::Dialog& dialog) { c.use(dialog), click(dialog, "ok"); });
      PackedDib expected = original;
      EXPECT_EQ(c.expected(expected), Result::Done);
      EXPECT_EQ(testing_dib::values_of(view.image()), testing_dib::values_of(expected));
      EXPECT_EQ(testing_dib::colour_of(view.image(), 9, 9), testing_dib::colour_of(expected, 9, 9));
      EXPECT_THAT(names(view), ElementsAre("Open", testing::StartsWith(c.name)));
      undo(view);
    }
  }
  EXPECT_THAT(answers.asked, ElementsAre());
}

TEST_F(GraphDialogs, the_window_closes_under_each_of_them) {
  for (const Cmd command : {Cmd::Curve, Cmd::Range, Cmd::Binary, Cmd::PseudoColor}) {
    CScopeView& view = open(testing_dib::make_indexed(9, 9, 8, [](int x, int) { return x; }));
    run(view, command, [&](ui::Dialog& dialog) {
      if (command == Cmd::Range) type(dialog, "low", "100"), type(dialog, "high", "2");
      delete view.frame()->parentWidget();
    });
  }
}

TEST_F(GraphDialogs, a_ramp_from_or_to_a_neutral_colour_has_one_hue) {
  constexpr ColorRef kBlack = 0, kWhite = make_color(255, 255, 255), kBlue = make_color(0, 0, 255);
  for (const auto& [start, end] : {std::pair(kBlack, kBlue), {kBlue, kBlack}, {kWhite, kBlue}}) {
    CBrenlowGradient strip;
    ui::control<ui::CColorButton>(strip, "start")->set_color(start);
    ui::control<ui::CColorButton>(strip, "end")->set_color(end);
    for (const ColorRef colour : strip.BuildPalette(256)) {
      EXPECT_EQ(red_of(colour), green_of(colour));
      EXPECT_GE(blue_of(colour), red_of(colour));
    }
  }
}

TEST_F(GraphDialogs, pseudo_colour_spreads_its_ramp_over_the_colours_in_use) {
  const std::vector<ColorRef> ramp = CBrenlowGradient().BuildPalette(256);
  EXPECT_EQ(ramp[51], make_color(222, 12, 255));
  EXPECT_EQ(ramp[128], make_color(32, 220, 255));
  EXPECT_EQ(ramp[192], make_color(103, 255, 48));
  for (const auto& [bits, colours] : {std::pair(1, 2), {4, 16}, {8, 32}, {8, 256}}) {
    PackedDib image = testing_dib::make_indexed(2, 1, bits, [last = colours - 1](int x, int) { return x * last; });
    image.set_colours(colours);
    CScopeView& view = open(image);
    run(view, Cmd::PseudoColor, [](ui::Dialog& dialog) { dialog.accept(); });
    EXPECT_EQ(testing_dib::colour_of(view.image(), 0, 0), (Colour{255, 0, 0}));
    EXPECT_EQ(testing_dib::colour_of(view.image(), 1, 0), (Colour{255, 128, 64}));
    EXPECT_EQ(state(view, Cmd::PseudoColor), State::Disabled);

    ASSERT_EQ(dib_invert(image), Result::Done);
    CScopeView& inverted = open(image);
    run(inverted, Cmd::PseudoColor, [](ui::Dialog& dialog) { dialog.accept(); });
    EXPECT_EQ(testing_dib::colour_of(inverted.image(), 0, 0), (Colour{255, 128, 64}));
  }
}
