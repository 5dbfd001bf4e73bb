// Tests layers, the selection and the notifications about them, settings, relations and reports.
#include <gmock/gmock.h>

#include <QApplication>
#include <QMessageBox>
#include <QPushButton>
#include <QTimer>

#include "app/base/units.h"
#include "app/measure/exports.h"
#include "app/measure/settings.h"
#include "app/measure/testing_host.h"
#include "lintavo/lintavo.h"
#include "ui/ask.h"

using namespace measure;
using testing::ElementsAre;

namespace {

class Layers : public testing::Test {
 protected:
  void SetUp() override {
    load_unit_file({});
    units().choose(0);
    units().choose_angle(kDegrees);
    layer_module_init();
    QObject::connect(&LayerNotifier::instance(), &LayerNotifier::notified, &context_,
                     [this](CLayerSet*, int code) { codes.push_back(code); });
  }
  std::vector<int> codes;

 private:
  QObject context_;
};

}  // namespace

TEST_F(Layers, each_change_is_told_once) {
  FakeWindow window;
  const auto told = [&] { return std::exchange(codes, {}); };
  told();
  window.set.AddLayer("A");
  EXPECT_THAT(told(), ElementsAre(LN_LAYER_ADDED, LN_CURRENT_LAYER));
  Shape* const point = window.draw(0, 0, {{10, 10}});
  EXPECT_THAT(told(), ElementsAre(LN_SHAPES_ADDED, LN_SELECTION, LN_SELECTION_NONEMPTY));
  Shape* const line = window.draw(3, 3, {{0, 50}, {100, 50}});
  told();
  point->MoveBy({0, 5});
  EXPECT_THAT(told(), ElementsAre(LN_SHAPE_GEOMETRY));
  line->MoveBy({30, 0});  // the line can't move sideways, since it reaches from the image's left edge to the right one
  window.set.Select(line);
  EXPECT_THAT(told(), ElementsAre());
  window.set.SelectAll();
  told();
  window.set.CutSelection();
  EXPECT_THAT(told(), ElementsAre(LN_SHAPES_REMOVED));
  EXPECT_TRUE(window.set.selection().empty());
  window.set.Paste();
  EXPECT_THAT(told(), ElementsAre(LN_SHAPES_ADDED, LN_SELECTION, LN_SELECTION_NONEMPTY));
  const auto blob = window.set.WriteBlob();
  window.set.ReadBlob(blob);
  EXPECT_THAT(told(), ElementsAre(LN_SET_LOADED));
  EXPECT_TRUE(window.set.selection().empty());
  EXPECT_EQ(active_layer_set(), &window.set);
}

TEST_F(Layers, layers_come_and_go) {
  ui::Answers answers;
  FakeWindow window;
  CLayerSet& set = window.set;
  EXPECT_FALSE(set.RemoveLayer(0, nullptr));  // there is no such layer
  for (const char* name : {"a", "b", "c"}) set.AddLayer(name);
  set.SetCurrentLayer(1);
  EXPECT_FALSE(set.RemoveLayer(1, nullptr));  // this is the current layer
  EXPECT_FALSE(set.RemoveLayer(0, nullptr));  // the user doesn't confirm
  answers.boxes = {ui::Answer::Yes};
  EXPECT_TRUE(set.RemoveLayer(0, nullptr));
  EXPECT_EQ(set.current()->name, "b");
  EXPECT_EQ(answers.asked.size(), 4);
  set.SetLayerVisible(0, false);
  EXPECT_TRUE(set.current()->visible);  // the current layer can't be hidden
  set.SetLayerVisible(1, false);
  set.SetCurrentLayer(1);
  EXPECT_TRUE(set.current()->visible);
  EXPECT_EQ(set.FindLayer("c"), 1);
  EXPECT_EQ(set.FindLayer(lintavo_string("ids_layer_background")), -1);
  EXPECT_EQ(set.FindLayer("x"), std::nullopt);
  EXPECT_EQ(set.AddLayer(QString(80, 'n'))->name.size(), 63);
}

TEST_F(Layers, order) {
  FakeWindow window;
  std::vector<Shape*> p;
  for (int i = 0; i < 4; ++i) p.push_back(window.draw(0, 0, {{10 * i, 5}}));
  const auto order = [&] {
    std::vector<Shape*> shapes;
    for (const auto& shape : window.set.current()->shapes) shapes.push_back(shape.get());
    return shapes;
  };
  using Order = CLayerSet::Order;
  window.set.Select(p[1]);
  window.set.MoveSelected(Order::Top);
  EXPECT_THAT(order(), ElementsAre(p[0], p[2], p[3], p[1]));
  window.set.MoveSelected(Order::Up);
  window.set.MoveSelected(Order::Down);
  EXPECT_THAT(order(), ElementsAre(p[0], p[2], p[1], p[3]));
  window.set.MoveSelected(Order::Bottom);
  EXPECT_THAT(order(), ElementsAre(p[1], p[0], p[2], p[3]));
}

// A shape may vanish, as when the camera changes, while the user is asked whether to delete it. The answer Yes must
// then do no harm.
TEST_F(Layers, a_question_outlives_what_it_asks_about) {
  FakeWindow window;
  window.draw(0, 0, {{10, 10}});
  QTimer::singleShot(0, [&] {
    clear(window.set);
    auto* const box = qobject_cast<QMessageBox*>(QApplication::activeModalWidget());
    ASSERT_TRUE(box);
    box->button(QMessageBox::Yes)->click();
  });
  EXPECT_FALSE(window.set.DeleteSelection(nullptr));
  EXPECT_EQ(window.set.GetShapeCount(), 0u);
}

TEST_F(Layers, one_moved_shape_is_painted_alone) {
  FakeWindow window({2000, 2000});
  for (int i = 0; i < 20; ++i) window.draw(3, 0, {{100 * i, 100 * i}, {100 * i + 50, 100 * i + 50}});
  Shape* const shape = window.set.selection()[0];
  window.paint();
  window.host.repaints.clear();
  shape->MoveBy({-700, 0});
  // One repaint is for the place where the shape was, and one for the place where it is now.
  ASSERT_EQ(window.host.repaints.size(), 2u);
  for (const QRectF& area : window.host.repaints) {
    EXPECT_FALSE(area.isNull());
    EXPECT_LT(area.width() * area.height(), 300 * 100);
  }
  const QImage before = window.paint();
  window.set.Invalidate();
  EXPECT_EQ(window.paint(), before);
}

TEST_F(Layers, settings_survive_a_restart) {
  struct Row {
    const char* name;
    int stored, read;
    Style style;
    Field field;
  };
  const Row rows[] = {
      {"RECTANGLE_label", 10, 10, Style::RECTANGLE, Field::label},
      {"RECTANGLE_label", 2, 9, Style::RECTANGLE, Field::label},
      {"RECTANGLE_label", 300, 11, Style::RECTANGLE, Field::label},
      {"RECTANGLE_label", 256, 0, Style::RECTANGLE, Field::label},
      {"ANGLE_logpen.lopnStyle", 5, 0, Style::ANGLE, Field::logpen_style},
      {"CIRCLE_logpen.lopnWidth.x", 8, 8, Style::CIRCLE, Field::logpen_width},
      {"CIRCLE_logpen.lopnWidth.x", 1001, 0, Style::CIRCLE, Field::logpen_width},
      {"SCALEBAR_logpen.lopnWidth.x", 12, 12, Style::SCALEBAR, Field::logpen_width},
      {"SCALEBAR_fontsize", -1, 128, Style::SCALEBAR, Field::fontsize},
      {"TEXT_logfont.lfHeight", -2, 4, Style::TEXT, Field::font_height},
      {"TEXT_logfont.lfWeight", 600, 400, Style::TEXT, Field::font_weight},
      {"LINE_arrow1", 9, 5, Style::LINE, Field::arrow1},
  };
  platform::SettingsKey key = settings_section(kSettingsSection);
  for (const Row& row : rows) {
    key.put_dword(row.name, static_cast<uint32_t>(row.stored));
    layer_module_init();
    EXPECT_EQ(style_of(row.style)[row.field], row.read) << row.name << ' ' << row.stored;
    key.remove(row.name);
  }
  layer_module_init();

  // Changes every value to another allowed one. Saving and loading must keep the changed values.
  for (const StyleField& f : g_style_fields) {
    int& value = style_of(f.style)[f.field];
    value = f.rule == StyleField::Label        ? 11
            : f.rule == StyleField::FontHeight ? -20
            : f.hi > f.lo                      ? (value == f.hi ? f.lo : f.hi)
            : f.item >= 0                      ? 0x123456
                                               : value;
  }
  style_of(Style::TEXT)[Field::font_face] = 0;
  style_of(Style::TEXT).face = "Serif";
  g_layer_settings = {false, 5, true, false, 20, 0x112233, false, true, DrawingCursor::None};
  std::swap(g_measure_columns[4].type, g_measure_columns[9].type);
  g_measure_columns[5].visible = false;
  g_measure_column_widths[3] = 200;
  const auto styles = g_kind_styles;
  const auto settings = g_layer_settings;
  const auto columns = g_measure_columns;
  save_layer_settings();
  layer_module_init();
  EXPECT_EQ(g_kind_styles, styles);
  EXPECT_EQ(g_layer_settings, settings);
  EXPECT_EQ(g_measure_columns, columns);
  EXPECT_EQ(g_measure_column_widths[3], 200);

  // A stored order of columns that contains a column twice is ignored.
  platform::ByteWriter order;
  for (const int type : {0, 1, 2, 2, 4, 5, 6, 7, 8, 9, 10, 11}) order.i32(type);
  key.put_binary("MeasureListOrder", order.data());
  layer_module_init();
  EXPECT_EQ(g_measure_columns[3].type, 3);
  for (const StyleField& f : g_style_fields)
    key.remove(std::string(g_style_groups[static_cast<size_t>(f.style)].prefix) + field_name(f.field));
  for (const char* name :
       {"AutoHilight", "Decimal", "ShowAllAngle", "DrawSize_Unit", "Label_FontSize", "Label_Color", "Label_Name",
        "Auto_Name", "Cursor", "MeasureListOrder", "MeasureListVisible", "MeasureListWidth"})
    key.remove(name);
}

TEST_F(Layers, relations) {
  struct Row {
    int type1, sub1;
    std::vector<Point32> clicks1;
    int type2, sub2;
    std::vector<Point32> clicks2;
    std::vector<std::string> values;
  };
  const std::vector<Point32> rising = {{0, 0}, {10, 10}}, falling = {{0, 10}, {10, 0}};
  const std::vector<Point32> square = {{0, 0}, {50, 0}, {0, 40}, {50, 40}};
  const Row rows[] = {
      {3, 3, rising, 3, 3, falling, {"90.00", "14.14", "14.14", "1.00", "(5.00, 5.00)"}},
      {3, 3, rising, 3, 3, {{0, 90}, {20, 70}}, {"90.00", "14.14", "28.28", "0.50", "NA"}},
      {0, 0, {{3, 4}}, 0, 0, {{0, 0}}, {"5.00"}},
      {0, 0, {{3, 4}}, 3, 5, {{50, 20}, {90, 20}}, {"16.00"}},
      {0, 0, {{20, 10}}, 8, 0, square, {"10.00", "30.00"}},
      {3, 0, {{0, 0}, {10, 10}}, 10, 0, {{35, 45}, {35, 55}}, {"50.00", "100.00", "314.16", "0.32"}},
      {10, 5, {{10, 10}, {15, 10}, {40, 20}, {45, 20}}, 8, 0, square, {"10.00", "30.00", "20.00", "20.00"}},
      {3, 3, {{0, 0}, {10, 0}}, 8, 2, {{0, 0}, {30, 40}, {50, 0}}, {"53.13", "36.87"}},
      {7, 0, {{0, 0}, {10, 10}}, 0, 0, {{0, 0}}, {}},
  };
  for (const Row& row : rows) {
    FakeWindow window;
    window.set.EnsureLayer();
    const auto add = [&](int type, int sub, const std::vector<Point32>& clicks) {
      if (type != 7) return window.draw(type, sub, clicks);
      auto text = make_shape(7);
      text->StartAt(exact(clicks[0]));
      return window.set.AddShape(std::move(text));
    };
    const Shape &a = *add(row.type1, row.sub1, row.clicks1), &b = *add(row.type2, row.sub2, row.clicks2);
    for (const bool swapped : {false, true}) {
      PropertyRows rows;
      EXPECT_EQ(shape_relation_rows(rows, swapped ? b : a, swapped ? a : b), !row.values.empty());
      std::vector<std::string> values;
      for (const CalcRow& r : rows.calculation) values.push_back(r.value.toStdString());
      if (!swapped || row.type1 != row.type2) {
        EXPECT_EQ(values, row.values);
      }
    }
  }
}

TEST_F(Layers, what_is_sent_has_hidden_layers_too) {
  FakeWindow window;
  window.set.AddLayer("notes");
  window.draw(3, 3, {{10, 10}, {50, 50}});
  window.set.AddLayer("clean");
  window.set.SetLayerVisible(0, false);
  EXPECT_EQ(window.paint(), FakeWindow().paint());
  for (const ViewMap::Use use : {ViewMap::Use::Export, ViewMap::Use::Print})
    EXPECT_NE(window.paint(use), FakeWindow().paint(use));
  EXPECT_EQ(row_texts(window.set).size(), 2u);
  EXPECT_TRUE(report_html(window.set).contains("notes"));
}

TEST_F(Layers, report) {
  for (size_t i = 3; i < g_measure_columns.size(); ++i) g_measure_columns[i].visible = false;
  FakeWindow window;
  window.set.AddLayer("empty");
  window.set.AddLayer("<A&B>");
  window.draw(0, 0, {{1, 2}})->name = "\"x\"";
  window.draw(3, 6, {{0, 0}, {2, 2}});
  const QString html = report_html(window.set);
  EXPECT_EQ(
      html.section("<tr", 2).section("</table>", 0, 0).toStdString(),
      " align=\"center\"><th rowspan=1>empty</th><td>&nbsp;</td>\n<td>&nbsp;</td>\n<td>&nbsp;</td>\n</tr>\r\n"
      "<tr align=\"center\"><th rowspan=2>&lt;A&amp;B&gt;</th><td>1</td><td>&quot;x&quot;</td><td>(1.00, "
      "2.00)</td></tr>\r\n"
      "<tr align=\"center\"><td>2</td><td>&nbsp;</td><td>(1.00, 1.00)</td></tr>\r\n"
      "<tr><td align=\"right\" colspan=13><font size=-2>Length Unit:Pixel, Angle Unit:Degrees</font></td></tr>\r\n");
  EXPECT_EQ(row_texts(window.set).size(), 3u);
}
