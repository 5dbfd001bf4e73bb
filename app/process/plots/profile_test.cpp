#include <gmock/gmock.h>

#include <QAbstractButton>
#include <QComboBox>
#include <QFile>
#include <QTemporaryDir>
#include <QTest>
#include <climits>
#include <cmath>

#include "app/imagewin/dib_image.h"
#include "app/measure/layers.h"
#include "app/measure/module.h"
#include "app/process/edit/image_command.h"
#include "app/process/edit/testing_commands.h"
#include "app/process/plots/his_graph.h"
#include "app/process/plots/line_samples.h"
#include "app/process/plots/module.h"
#include "app/process/plots/profile_dialog.h"
#include "app/process/plots/profile_graph.h"
#include "imaging/bitmap/engine.h"
#include "morvessa/deep_samples.h"
#include "ui/ask.h"
#include "ui/testing_ui.h"

using testing::ElementsAre;
using Span = CGraphImpl::Span;

namespace {

// Red tells the column, green the row from the top.
PackedDib places() {
  return testing_dib::make24(40, 30, [](int x, int y) { return testing_dib::Colour{x, 29 - y, 0}; });
}

struct Graphs : CommandTest {
  Graphs() : CommandTest(plots_module(), measure_module().parts) {}

  static measure::CLayerSet& select(CScopeView& view, int kind, std::vector<PointD> points) {
    measure::CLayerSet& set = *measure::find_layer_set(&view);
    set.EnsureLayer();
    auto shape = kind == measure::kKindLine ? measure::make_shape(3, 3) : measure::make_shape(kind);
    shape->StartAt(points[0]);
    for (size_t i = 1; i < points.size(); ++i) shape->AddCreatePoint(points[i]);
    shape->points = std::move(points);
    set.Select(set.AddShape(std::move(shape)));
    return set;
  }
  QDialog& profile(CScopeView& view) {
    run(view, Cmd::Profile);
    return *shell.window()->findChild<QDialog*>();
  }
};

void move_to(QWidget* widget, QPoint at, Qt::MouseButtons held = Qt::LeftButton) {
  QMouseEvent move(QEvent::MouseMove, at, widget->mapToGlobal(at), Qt::NoButton, held, {});
  QApplication::sendEvent(widget, &move);
}

}  // namespace

TEST_F(Graphs, samples_lie_along_the_shape_and_inside_the_picture) {
  const struct {
    int kind;
    std::vector<PointD> points;
    const char* places;
    double step = 1;
  } cases[] = {
      {measure::kKindLine, {{1, 1}, {6, 3}}, "1,1 2,1 3,2 4,2 5,3 ", 1.077},
      {measure::kKindLine, {{3, 4}, {2, 0}}, "3,4 3,3 3,2 2,1 ", 1.031},
      {measure::kKindLine, {{INT_MAX / 4, 2}, {37, 2}}, "39,2 38,2 "},
      {measure::kKindLine, {{-2, 27}, {4, 33}}, "0,29 ", 1.414},
      {measure::kKindPolyline, {{0, 0}, {2, 0}, {2, 2}}, "0,0 1,0 2,0 2,1 "},
      {measure::kKindPolygon, {{0, 0}, {2, 0}, {2, 2}}, "0,0 1,0 2,0 2,1 2,2 1,1 ", 1.138},
      {measure::kKindRectangle, {{0, 0}, {5, 5}}, ""},
  };
  for (const auto& c : cases) {
    CScopeView& view = open(places());
    select(view, c.kind, c.points);
    std::string found;
    for (const auto& [red, green, blue] : SampleLineProfile(view).samples)
      found += std::to_string(std::lround(red)) + "," + std::to_string(std::lround(green)) + " ";
    EXPECT_EQ(found, c.places);
    EXPECT_NEAR(SampleLineProfile(view).step, c.step, 0.001);
  }
}

TEST_F(Graphs, the_profile_follows_line_undo_and_window) {
  CScopeView& view = open(places());
  QDialog& dialog = profile(view);
  EXPECT_EQ(state(view, Cmd::Profile), State::Checked);
  const auto* const graph = ui::control<CGraphImpl>(dialog, "graph");
  const auto begins_with = [&](const PixelLevels& sample) {
    return QTest::qWaitFor([&] { return graph->HasData() && graph->data().samples[0] == sample; }, 20000);
  };
  EXPECT_FALSE(ui::control(dialog, "export")->isEnabled());
  measure::CLayerSet& set = select(view, measure::kKindLine, {{1, 2}, {21, 2}});
  EXPECT_TRUE(begins_with({1, 2, 0}));
  ui::control<QAbstractButton>(dialog, "wider")->click();
  set.MoveSelection({3, 4});
  EXPECT_TRUE(begins_with({4, 6, 0}));
  EXPECT_EQ(graph->shown(CGraphImpl::Samples), (Span{2, 18}));  // as many as before: still zoomed
  (void)run_image_command(view, "invert", dib_invert);
  EXPECT_TRUE(begins_with({251, 249, 255}));
  undo(view);
  EXPECT_TRUE(begins_with({4, 6, 0}));

  CScopeView& other = open(places());
  QTest::qWait(100);
  EXPECT_EQ(graph->data().samples[0], (PixelLevels{4, 6, 0}));  // until the new window has a line
  select(other, measure::kKindLine, {{9, 9}, {9, 20}});
  EXPECT_TRUE(begins_with({9, 9, 0}));
  delete other.frame()->parentWidget();
  shell.activate(view.frame());
  EXPECT_TRUE(begins_with({4, 6, 0}));
  dialog.reject();
  EXPECT_EQ(state(view, Cmd::Profile), State::Enabled);
}

TEST_F(Graphs, the_profile_is_exported_saved_and_captured) {
  CScopeView& view = open(testing_dib::make24(3, 1, [](int x, int) {
    const int v = x ? 255 : 1;
    return testing_dib::Colour{v, v, v};
  }));
  select(view, measure::kKindLine, {{0, 0}, {2, 0}});
  QDialog& dialog = profile(view);
  const QTemporaryDir folder;
  ui::Answers answers;
  const auto use = [&](const char* tool, const char* file) {
    answers.files.push_back({{folder.filePath(file)}});
    ui::control<QAbstractButton>(dialog, tool)->click();
    QFile written(folder.filePath(file));
    return written.open(QFile::ReadOnly) ? written.readAll().toStdString() : "";
  };
  const auto exported = [&](const char* file) {
    QTimer::singleShot(0, &dialog, [] {
      for (const char* off : {"green", "blue", "ok"})
        ui::control<QAbstractButton>(*QApplication::activeModalWidget(), off)->click();
    });
    return use("export", file);
  };
  EXPECT_EQ(exported("a.txt"), "1\t1\r\n255\t255\r\n");
  PackedDib deep = testing_dib::make24(2, 1, [](int, int) { return testing_dib::Colour{19, 0, 0}; });
  deep.set_low_bits(testing_dib::make24(2, 1, [](int, int) { return testing_dib::Colour{0x90, 0, 0}; }));
  CScopeView& other = open(deep);
  select(other, measure::kKindLine, {{0, 0}, {1, 0}});
  profile(other);
  EXPECT_EQ(exported("b.txt"), "5008\t1497\r\n");
  PackedDib real = testing_dib::make_indexed(3, 1, 8, [](int, int) { return 0; });
  real.set_low_bits(real);
  morvessa::keep_own_samples(real, [](int, std::span<float> row) { row[0] = 0.123456f, row[1] = 2.5f, row[2] = 0; });
  ASSERT_TRUE(morvessa::spread_own_samples(real, {0, 1}));
  CScopeView& file = open(real);
  select(file, measure::kKindLine, {{0, 0}, {2, 0}});
  profile(file);
  EXPECT_EQ(exported("c.txt"), "0.123456\t0.123456\r\n2.5\t2.5\r\n");
  EXPECT_EQ(ui::control<CGraphImpl>(dialog, "graph")->data().scale, (LevelScale{0, 2.5}));  // white was 1
  EXPECT_THAT(use("save", "a.bmp"), testing::StartsWith("BM"));
  EXPECT_THAT(answers.asked, ElementsAre());
  exported("missing/a.txt");
  use("save", "missing/a.png");
  EXPECT_EQ(answers.asked.size(), 2);
  ui::control<QAbstractButton>(dialog, "capture")->click();
  EXPECT_EQ(shell.active_view()->picture_size(), ui::control(dialog, "graph")->size());
}

// Of a 12-bit file: until a command changes the levels they stand for its samples.
TEST_F(Graphs, levels_of_deeper_samples_read_as_counts) {
  PackedDib image = testing_dib::make_indexed(40, 30, 8, [](int x, int) { return x < 20 ? 51 : 255; });
  image.set_level_scale({0, 4095});
  CScopeView& view = open(image);
  const auto left_top = [&] { return pixel_text(view.image(), {0, 0}).toStdString(); };
  EXPECT_EQ(left_top(), "\u2248819");
  (void)run_image_command(view, "flip", dib_flip_horizontal);
  EXPECT_EQ(left_top(), "\u22484095");
  run(view, Cmd::Histogram, [](ui::Dialog& dialog) {
    QWidget* const graph = ui::control(dialog, "graph");
    graph->setFixedWidth(258);
    move_to(graph, {52, 5}, Qt::NoButton);
    EXPECT_EQ(ui::control<QLabel>(dialog, "level")->text(), "819");
    EXPECT_EQ(ui::control<QLabel>(dialog, "count")->text(), "600");
    dialog.reject();
  });
  select(view, measure::kKindLine, {{0, 0}, {3, 0}});
  const auto* const graph = ui::control<CGraphImpl>(profile(view), "graph");
  EXPECT_EQ(graph->data().scale, image.level_scale());
  (void)run_image_command(view, "invert", dib_invert);
  EXPECT_EQ(left_top(), "0");
  undo(view);
  EXPECT_EQ(left_top(), "\u22484095");
  image.set_level_scale({0, 4000});  // nearly all samples lie below: white is what is brighter, too
  EXPECT_EQ(pixel_text(image, {39, 0}).toStdString(), "\u22654000");
  image.set_level_scale({4000, 100});  // 0 is white
  EXPECT_EQ(pixel_text(image, {39, 0}).toStdString(), "\u2264100");
  image.set_level_scale({255, 0});
  EXPECT_EQ(pixel_text(image, {0, 0}).toStdString(), "204");
  image.set_level_scale({});
  image.set_low_bits(testing_dib::make_indexed(40, 30, 8, [](int x, int) { return x; }));
  EXPECT_EQ(pixel_text(image, {3, 0}).toStdString(), "13059");
}

TEST(ProfileGraph, zooms_and_pans_within_its_bounds) {
  using enum CGraphImpl::Axis;
  CGraphImpl graph;
  graph.resize(600, 300);
  EXPECT_FALSE(graph.CanZoomIn(Values));
  graph.SetData({std::vector<PixelLevels>(40000)});
  graph.SetData({std::vector<PixelLevels>(CGraphImpl::kMostSamples + 1)});
  EXPECT_EQ(graph.shown(Samples), (Span{0, 40000}));
  EXPECT_FALSE(graph.CanZoomOut(Samples));
  graph.ZoomIn(Samples);
  EXPECT_EQ(graph.shown(Samples), (Span{5000, 35000}));
  for (const Span expected : {Span{31, 223}, {55, 199}}) {
    graph.ZoomIn(Values);
    EXPECT_EQ(graph.shown(Values), expected);
  }
  graph.ZoomOut(Values);
  EXPECT_EQ(graph.shown(Values), (Span{19, 235}));

  QTest::mousePress(&graph, Qt::LeftButton, {}, {200, 100});
  move_to(&graph, {900, 500});  // the curves follow to the right and down
  EXPECT_EQ(graph.shown(Samples), (Span{0, 30000}));
  EXPECT_EQ(graph.shown(Values), (Span{39, 255}));
  move_to(&graph, {200, 100});
  EXPECT_EQ(graph.shown(Samples), (Span{5000, 35000}));
  QTest::mouseRelease(&graph, Qt::LeftButton);
  graph.BestFit();
  EXPECT_FALSE(graph.CanZoomOut(Samples) || graph.CanZoomOut(Values));
}

TEST(Histogram, counts_alike_at_every_depth) {
  PackedDib ramp = testing_dib::make24(256, 3, [](int x, int) { return testing_dib::Colour{x, x, x}; });
  LevelCounts each;
  each.fill(3);
  EXPECT_EQ(his_compute(ramp), (Histograms{each, each, each, each}));
  for (double v = 0; v < 256; ++v) EXPECT_EQ(profile_value({v, v, v}, kChannelAll), v);
  EXPECT_EQ(his_compute(testing_dib::make_indexed(256, 3, 8, [](int x, int) { return x; })), his_compute(ramp));
  for (const int bits : {1, 4}) {
    const PackedDib indexed = testing_dib::random_image(13, 5, bits);
    EXPECT_EQ(his_compute(indexed), his_compute(testing_dib::make24(
                                        13, 5, [&](int x, int y) { return testing_dib::colour_of(indexed, x, y); })));
  }
}

TEST_F(Graphs, the_histogram_tells_levels_and_bands) {
  run(open(places()), Cmd::Histogram, [](ui::Dialog& dialog) {
    QWidget* const graph = ui::control(dialog, "graph");
    graph->setFixedWidth(258);  // a pixel for each level, between the edges
    const auto texts = [&] {
      QStringList all;
      for (const char* name : {"level", "count", "percentile", "pixels"})
        all << ui::control<QLabel>(dialog, name)->text();
      return all.join('|').toStdString();
    };
    ui::control<QComboBox>(dialog, "channel")->setCurrentIndex(kChannelRed);
    move_to(graph, {10, 5}, Qt::NoButton);
    EXPECT_EQ(texts(), "9|30|25.00 %|1200");
    QTest::mousePress(graph, Qt::LeftButton, {}, {256, 5});
    EXPECT_EQ(texts(), "255...255|0|0.00 %|1200");
    move_to(graph, {21, 5});
    EXPECT_EQ(texts(), "20...255|600|50.00 %|1200");
    QTest::mouseRelease(graph, Qt::LeftButton);
    EXPECT_EQ(texts(), "|||1200");
    dialog.reject();
  });
}
