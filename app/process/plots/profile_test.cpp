#include <gmock/gmock.h>

#include <QAbstractButton>
#include <QComboBox>
#include <QFile>
#include <QTemporaryDir>
#include <QTest>
#include <climits>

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
#include "ui/ask.h"
#include "ui/testing_ui.h"

using testing::ElementsAre;
using Span = CGraphImpl::Span;

namespace {

// Returns a picture whose pixels tell their place: the red level is the column, and the green level is the row from the
// top.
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
  } cases[] = {
      {measure::kKindLine, {{1, 1}, {6, 3}}, "1,1 2,1 3,2 4,2 5,3 "},
      {measure::kKindLine, {{3, 4}, {2, 0}}, "3,4 3,3 3,2 2,1 "},
      {measure::kKindLine, {{INT_MAX / 4, 2}, {37, 2}}, "39,2 38,2 "},
      {measure::kKindLine, {{-2, 27}, {4, 33}}, "0,29 "},
      {measure::kKindPolyline, {{0, 0}, {2, 0}, {2, 2}}, "0,0 1,0 2,0 2,1 "},
      {measure::kKindPolygon, {{0, 0}, {2, 0}, {2, 2}}, "0,0 1,0 2,0 2,1 2,2 1,1 "},
      {measure::kKindRectangle, {{0, 0}, {5, 5}}, ""},
  };
  for (const auto& c : cases) {
    CScopeView& view = open(places());
    select(view, c.kind, c.points);
    std::string found;
    for (const ColorRef s : SampleLineProfile(view))
      found += std::to_string(red_of(s)) + "," + std::to_string(green_of(s)) + " ";
    EXPECT_EQ(found, c.places);
  }
}

TEST_F(Graphs, the_profile_follows_line_undo_and_window) {
  CScopeView& view = open(places());
  QDialog& dialog = profile(view);
  EXPECT_EQ(state(view, Cmd::Profile), State::Checked);
  const auto* const graph = ui::control<CGraphImpl>(dialog, "graph");
  const auto begins_with = [&](ColorRef sample) {
    return QTest::qWaitFor([&] { return graph->HasData() && graph->GetPackedSamples()[0] == sample; }, 20000);
  };
  EXPECT_FALSE(ui::control(dialog, "export")->isEnabled());
  measure::CLayerSet& set = select(view, measure::kKindLine, {{1, 2}, {21, 2}});
  EXPECT_TRUE(begins_with(make_color(1, 2, 0)));
  ui::control<QAbstractButton>(dialog, "wider")->click();
  set.MoveSelection({3, 4});
  EXPECT_TRUE(begins_with(make_color(4, 6, 0)));
  // The line has as many samples as before, so the zoom stays.
  EXPECT_EQ(graph->shown(CGraphImpl::Samples), (Span{2, 18}));
  (void)run_image_command(view, "invert", dib_invert);
  EXPECT_TRUE(begins_with(make_color(251, 249, 255)));
  undo(view);
  EXPECT_TRUE(begins_with(make_color(4, 6, 0)));

  CScopeView& other = open(places());
  QTest::qWait(100);
  // The old profile stays until the new window has a line.
  EXPECT_EQ(graph->GetPackedSamples()[0], make_color(4, 6, 0));
  select(other, measure::kKindLine, {{9, 9}, {9, 20}});
  EXPECT_TRUE(begins_with(make_color(9, 9, 0)));
  delete other.frame()->parentWidget();
  shell.activate(view.frame());
  EXPECT_TRUE(begins_with(make_color(4, 6, 0)));
  dialog.reject();
  EXPECT_EQ(state(view, Cmd::Profile), State::Enabled);
}

TEST_F(Graphs, the_profile_follows_the_frames_of_a_live_window) {
  CScopeView& view = shell.new_frame(Live)->view();
  view.SetImage({.image = places()});
  select(view, measure::kKindLine, {{1, 2}, {21, 2}});
  const auto* const graph = ui::control<CGraphImpl>(profile(view), "graph");
  QTest::qWait(100);
  ASSERT_TRUE(graph->HasData());
  (void)dib_invert(view.edit_image());  // this change sends no signal, like a new frame of a live window
  view.viewport()->update();
  EXPECT_TRUE(QTest::qWaitFor([&] { return graph->GetPackedSamples()[0] == make_color(254, 253, 255); }, 20000));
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
  EXPECT_THAT(use("save", "a.bmp"), testing::StartsWith("BM"));
  EXPECT_THAT(answers.asked, ElementsAre());
  exported("missing/a.txt");
  use("save", "missing/a.png");
  EXPECT_EQ(answers.asked.size(), 2);
  ui::control<QAbstractButton>(dialog, "capture")->click();
  EXPECT_EQ(shell.active_view()->picture_size(), ui::control(dialog, "graph")->size());
}

TEST(ProfileGraph, zooms_and_pans_within_its_bounds) {
  using enum CGraphImpl::Axis;
  CGraphImpl graph;
  graph.resize(600, 300);
  EXPECT_FALSE(graph.CanZoomIn(Values));
  graph.SetData(std::vector<ColorRef>(40000));
  graph.SetData(std::vector<ColorRef>(CGraphImpl::kMostSamples + 1));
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
  move_to(&graph, {900, 500});  // the curves follow the mouse to the right and down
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
  for (unsigned v = 0; v < 256; ++v) EXPECT_EQ(profile_value(make_color(v, v, v), kChannelAll), static_cast<int>(v));
  EXPECT_EQ(his_compute(testing_dib::make_indexed(256, 3, 8, [](int x, int) { return x; })), his_compute(ramp));
  for (const int bits : {1, 4}) {
    const PackedDib indexed = testing_dib::random_image(13, 5, bits);
    EXPECT_EQ(his_compute(indexed), his_compute(testing_dib::make24(
                                        13, 5, [&](int x, int y) { return testing_dib::colour_of(indexed, x, y); })));
  }
}

TEST_F(Graphs, the_surface_plot_takes_back_numbers_out_of_range) {
  run(open(places()), Cmd::SurfacePlot, [](ui::Dialog& dialog) {
    auto* const scale = ui::control<QAbstractSpinBox>(dialog, "scale");
    for (const auto& [typed, left] : {std::pair("5", "5"), {"50", "5.0"}, {"", "5.0"}}) {
      scale->selectAll();
      QTest::keyClick(scale, Qt::Key_Backspace);
      QTest::keyClicks(scale, typed);
      QFocusEvent leave(QEvent::FocusOut);
      QApplication::sendEvent(scale, &leave);
      EXPECT_EQ(scale->text(), left);
    }
    dialog.reject();
  });
}

TEST_F(Graphs, the_histogram_tells_levels_and_bands) {
  run(open(places()), Cmd::Histogram, [](ui::Dialog& dialog) {
    QWidget* const graph = ui::control(dialog, "graph");
    graph->setFixedWidth(258);  // this width leaves one pixel for each level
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
