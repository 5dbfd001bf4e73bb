// Tests the pages of the options sheet, magnifications and calibration.
#include <gmock/gmock.h>

#include <QApplication>
#include <QComboBox>
#include <QLineEdit>
#include <QListWidget>
#include <QPainter>
#include <QPushButton>
#include <QTemporaryDir>
#include <QTest>
#include <QTimer>
#include <cstring>

#include "app/base/magn.h"
#include "app/base/units.h"
#include "app/imagewin/testing_shell.h"
#include "app/measure/layers_part.h"
#include "app/measure/panes/calibration_part.h"
#include "app/measure/panes/magn_dlg.h"
#include "app/measure/panes/module.h"
#include "app/measure/panes/options_sheet.h"
#include "app/measure/panes/property_grid.h"
#include "app/measure/panes/unit_page.h"
#include "app/measure/settings.h"
#include "lintavo/lintavo.h"
#include "platform/file.h"
#include "ui/ask.h"
#include "ui/count_edit.h"
#include "ui/row_list.h"
#include "ui/testing_ui.h"

using namespace measure;
using testing::ElementsAre;

namespace {

PackedDib blank(int width, int height) {
  PackedDib image = PackedDib::create(width, height, 24);
  const DibEdit edit = image.edit();
  memset(edit.rows, 255, edit.stride * static_cast<size_t>(edit.height));
  return image;
}

class Options : public testing::Test {
 protected:
  void SetUp() override {
    setenv("XDG_DATA_HOME", data_.path().toUtf8(), 1);
    load_unit_file({});
    units().choose(0);
    layer_module_init();
    magnifications().put({}, -1);
  }
  QTemporaryDir data_;
};

}  // namespace

TEST_F(Options, object_defaults_change_with_ok_only) {
  style_of(Style::LINE)[Field::arrow2] = 5;
  style_of(Style::TEXT)[Field::font_height] = -24;
  const auto before = g_kind_styles;
  const std::unique_ptr<ui::SheetPage> page(make_object_page());
  page->init();
  page->apply();
  EXPECT_EQ(g_kind_styles, before);
  ui::control<QPushButton>(*page, "defaults")->click();
  EXPECT_EQ(g_kind_styles, before);
  page->apply();
  auto expected = builtin_styles();
  expected[static_cast<size_t>(Style::ELLIPSE)][Field::label] = kLabelArea;
  expected[static_cast<size_t>(Style::TEXT)].face = QApplication::font("QMenu").family();
  EXPECT_EQ(g_kind_styles, expected);

  // Every item must change its own value, and no other.
  auto* const grid = ui::control<PropertyGrid>(*page, "grid");
  for (int group = 0; group < kStyles; ++group) {
    for (int item = 0; item < static_cast<int>(grid->items(group).size()); ++item) {
      const GridItem shown = grid->items(group)[static_cast<size_t>(item)];
      GridValue other = LogFont{.height = -20, .weight = 700, .italic = 1, .face = "Serif"};
      if (shown.kind != GridItem::Font)
        other = shown.kind == GridItem::Colour                        ? 0x123456
                : shown.kind == GridItem::Flag                        ? 1 - shown.number()
                : shown.kind == GridItem::List && shown.number() != 0 ? 0
                : shown.kind == GridItem::List                        ? 1
                : shown.number() == shown.hi                          ? shown.lo
                                                                      : shown.hi;
      emit grid->edited(group, item, other);
      EXPECT_EQ(grid->items(group)[static_cast<size_t>(item)].value, other) << group << ' ' << item;
    }
  }
  page->apply();
  save_layer_settings();
  const auto changed = g_kind_styles;
  layer_module_init();
  EXPECT_EQ(g_kind_styles, changed);
}

TEST_F(Options, new_texts_take_the_whole_font) {
  const std::unique_ptr<ui::SheetPage> page(make_object_page());
  page->init();
  auto* const grid = ui::control<PropertyGrid>(*page, "grid");
  const auto& items = grid->items(static_cast<int>(Style::TEXT));
  const LogFont font{.height = -20, .underline = 1, .strikeOut = 1, .face = "Serif"};
  emit grid->edited(static_cast<int>(Style::TEXT),
                    static_cast<int>(std::ranges::find(items, GridItem::Font, &GridItem::kind) - items.begin()), font);
  page->apply();
  EXPECT_EQ(style_of(Style::TEXT).logfont(), font);
}

TEST_F(Options, a_label_size_out_of_range_keeps_the_page) {
  ui::Answers answers;
  const std::unique_ptr<ui::SheetPage> page(make_general_page());
  page->init();
  auto* const size = ui::control<ui::CountEdit>(*page, "font_size");
  size->set_number(99);
  EXPECT_FALSE(page->leave());
  EXPECT_EQ(answers.asked.size(), 1);
  size->set_number(72);
  EXPECT_TRUE(page->leave() && page->apply());
  EXPECT_EQ(g_layer_settings.Label_FontSize, 72);
}

TEST_F(Options, units_of_the_user) {
  const std::unique_ptr<ui::SheetPage> page(make_unit_page());
  UnitTable own = units().table();
  own[6] = {false, true, 1e9, "nanometre", "nm", "nm"};
  own[7] = {false, true, 1e10, "angstrom", "A", "A"};
  units().put(own, 7);
  page->init();
  auto* const list = ui::control<ui::RowList>(*page, "list");
  const auto delete_row = [&](int row) {
    list->set_current_row(row);
    if (ui::control(*page, "delete")->isEnabled()) ui::control<QPushButton>(*page, "delete")->click();
  };
  delete_row(3);  // this row has a built-in unit, which can't be deleted
  EXPECT_EQ(list->row_count(), 8);
  delete_row(6);
  page->apply();
  EXPECT_EQ(units().current().name, "angstrom");
  delete_row(6);
  page->apply();
  EXPECT_EQ(units().slot(), 0);
  EXPECT_EQ(unit_count(), 6);
  page->show();
  const QPoint beside = list->visualRect(list->model()->index(4, 1)).center() + QPoint(25, 0);
  // A click beside the radio button chooses the unit, too.
  QTest::mouseClick(list->viewport(), Qt::LeftButton, {}, beside);
  EXPECT_EQ(list->selected_rows(), QList<int>{4});
  page->apply();
  EXPECT_EQ(units().slot(), 4);

  ui::Answers answers;
  CAddunitDlg dialog(nullptr, units().table());
  const auto enter = [&](const char* name, const char* scale, const char* symbol) {
    ui::control<QLineEdit>(dialog, "name")->setText(name);
    ui::control<QLineEdit>(dialog, "scale")->setText(scale);
    ui::control<QLineEdit>(dialog, "symbol")->setText(symbol);
    return ui::control(dialog, "ok")->isEnabled();
  };
  EXPECT_FALSE(enter("foot", "1e36", "ft"));
  EXPECT_FALSE(enter("foot", "3,2,8", "ft"));
  EXPECT_FALSE(enter(" ", "3.28", "ft"));
  EXPECT_FALSE(enter(std::string(64, 'x').c_str(), "3.28", "ft"));
  EXPECT_TRUE(enter("foot", "3.28", "MM"));
  dialog.accept();
  EXPECT_EQ(dialog.result(), QDialog::Rejected);
  EXPECT_THAT(answers.asked, ElementsAre(lintavo_string("ids_layer_samesymbol")));
  enter(" foot ", " 3.28 ", "ft");
  dialog.accept();
  EXPECT_EQ(dialog.result(), QDialog::Accepted);
  EXPECT_EQ(dialog.unit(), (UnitRecord{false, true, 3.28, "foot", "ft", "ft"}));
}

TEST_F(Options, columns_move_behind_the_first_two) {
  const std::unique_ptr<ui::SheetPage> page(make_list_page());
  page->init();
  auto* const list = ui::control<QListWidget>(*page, "list");
  list->setCurrentRow(2);
  EXPECT_FALSE(ui::control(*page, "up")->isEnabled());
  ui::control<QPushButton>(*page, "down")->click();
  list->item(5)->setCheckState(Qt::Unchecked);
  page->apply();
  EXPECT_EQ(g_measure_columns[2], (MeasureColumn{kColumnDiameter, true}));
  EXPECT_EQ(g_measure_columns[3], (MeasureColumn{kColumnPosition, true}));
  EXPECT_EQ(g_measure_columns[5], (MeasureColumn{kColumnLength, false}));
  ui::control<QPushButton>(*page, "defaults")->click();
  EXPECT_EQ(list->currentRow(), 2) << "the chosen column stays chosen";
  page->apply();
  EXPECT_EQ(g_measure_columns, default_columns());
}

TEST_F(Options, calibration_from_a_known_length) {
  CCalibrateDlg dialog(nullptr);
  ui::control<QComboBox>(dialog, "magnification")->setEditText("10");
  const QString big = lintavo_string("ids_calibratedlg_toobig"), small = lintavo_string("ids_calibratedlg_toosmall");
  const struct {
    double pixels;
    const char* length;
    int unit;  // index in units().table(); the dialog's list leaves out pixels, the first unit there
    QString result;
  } cases[] = {
      {500, "1", 3, "500000.00"}, {100, "1", 5, "3937.01"}, {500, " 0.5 ", 3, "1000000.00"},
      {500, "0", 3, big},         {0, "1", 3, big},         {500, "-1", 3, small},
      {500, "", 3, ""},           {500, "1 mm", 3, ""},     {500, "0,5", 3, "1000000.00"},
      {500, "inf", 3, ""},        {500, "1e-40", 3, big},   {500, "0,500", 3, "1000000.00"},
      {500, "1,000", 3, ""},
  };
  for (const auto& c : cases) {
    ui::control<QComboBox>(dialog, "unit")->setCurrentIndex(c.unit - 1);
    ui::control<QLineEdit>(dialog, "actual_length")->setText(c.length);
    dialog.SetLine({10, 20}, {10 + c.pixels, 20});
    EXPECT_EQ(ui::control<QLineEdit>(dialog, "result")->text(), c.result) << c.length;
    EXPECT_EQ(ui::control(dialog, "ok")->isEnabled(), c.result.contains(QRegularExpression("^\\d"))) << c.length;
  }
  EXPECT_EQ(dialog.GetLineLabel(), "500.000 pixels, 0.000 mm") << "nor does the line show a length that isn't taken";
  for (const auto& [typed, name] : std::vector<std::pair<const char*, const char*>>{
           {"10", "10X"}, {"2,5x", "2,5X"}, {" 4X ", "4X"}, {"Oil 100", "Oil 100"}, {"x", "x"}, {"", ""}}) {
    ui::control<QComboBox>(dialog, "magnification")->setEditText(typed);
    EXPECT_EQ(dialog.GetMagnificationName(), name);
  }
}

TEST_F(Options, a_calibrated_image_measures_in_real_units) {
  FakeShell shell([](ViewHost& host, Where kind) {
    std::vector<std::unique_ptr<ViewPart>> parts;
    parts.push_back(std::make_unique<LayersPart>(host));
    parts.push_back(std::make_unique<CalibrationPart>(host, kind));
    return parts;
  });
  units().choose(3);  // chooses millimetres
  CScopeView* const view = shell.open_image({.image = blank(600, 400)}, {.zoom = {1, 1}});
  view->frame()->parentWidget()->resize(700, 500);
  auto* const part = view->part<CalibrationPart>();
  ui::Answers answers;
  view->SetZoom({1, 2});
  part->OnCalibrate();  // the image is shown at half its size, so a question opens; the default answer is No
  EXPECT_FALSE(part->dialog());
  view->SetZoom({1, 1});
  part->OnCalibrate();
  CCalibrateDlg* const dialog = part->dialog();
  ASSERT_TRUE(dialog);
  EXPECT_EQ(part->end(0), QPointF(60, 200));
  EXPECT_EQ(part->end(1), QPointF(540, 200));
  const QPoint line = view->map().to_view(part->end(1)).toPoint();
  EXPECT_GT(dialog->y(), view->viewport()->mapToGlobal(line).y()) << "the dialog covers the line";

  const auto drag = [&](QPointF from, QPointF to) {
    const ViewMap map = view->map();
    const auto event = [&](ViewMouse::Kind kind, QPointF at) {
      return part->mouse({.kind = kind, .view = map.to_view(at), .image = at, .button = Qt::LeftButton});
    };
    const bool taken = event(ViewMouse::Press, from);
    event(ViewMouse::Move, to);
    event(ViewMouse::Release, to);
    return taken;
  };
  EXPECT_TRUE(drag({540, 200}, {560, 200}));
  EXPECT_TRUE(drag({300, 201}, {900, 201}));  // the drag moves the whole line, as far as the image allows
  EXPECT_EQ(part->end(0), QPointF(100, 200));
  EXPECT_EQ(part->end(1), QPointF(600, 200));
  EXPECT_FALSE(drag({300, 220}, {310, 220}));

  // This drag makes the line slanted. If the line's ends are marked by lines across it, each of these reaches to the
  // borders of the picture.
  EXPECT_TRUE(drag({600, 200}, {400, 100}));
  for (const bool lines : {true, false}) {
    Setting<bool>{"Settings", "EndPoint"}.write(lines);
    QImage painted(view->viewport()->size(), QImage::Format_RGB32);
    painted.fill(Qt::white);
    QPainter painter(&painted);
    part->paint(painter, view->map());
    for (const int end : {0, 1}) {
      const QPoint far = view->map().to_view(part->end(end) + QPointF(60, 180)).toPoint();
      bool marked = false;
      for (int i = 0; i < 49; ++i) marked |= painted.pixel(far + QPoint(i % 7 - 3, i / 7 - 3)) != 0xFFFFFFFF;
      EXPECT_EQ(marked, lines) << end;
    }
  }
  EXPECT_TRUE(drag({400, 100}, {600, 200}));

  ui::control<QComboBox>(*dialog, "magnification")->setEditText("10x");
  ui::control<QLineEdit>(*dialog, "actual_length")->setText("1");
  ui::control<QComboBox>(*dialog, "unit")->setCurrentIndex(2);
  EXPECT_EQ(dialog->GetLineLabel(), "500.000 pixels, 1.000 mm");
  dialog->accept();
  EXPECT_FALSE(part->dialog());
  EXPECT_THAT(magnifications().table(), ElementsAre(MagnEntry{"10X", 500000, "mm"}));
  EXPECT_EQ(view->calibration(), 500000);
  EXPECT_EQ(view->part<LayersPart>()->set().pixels_per_unit(), 500);

  // The dialog turns "10" into "10X". It refuses this name, since another magnification has it.
  part->OnCalibrate();
  ui::control<QComboBox>(*part->dialog(), "magnification")->setEditText("10");
  ui::control<QLineEdit>(*part->dialog(), "actual_length")->setText("2");
  part->dialog()->accept();
  EXPECT_EQ(magnifications().table().size(), 1u);
  EXPECT_THAT(answers.asked.back().toStdString(), testing::HasSubstr("10X"));
  EXPECT_TRUE(part->dialog());
  EXPECT_EQ(view->calibration(), 500000);
}

TEST_F(Options, a_calibration_of_the_live_picture_is_in_use_at_once) {
  FakeShell shell([](ViewHost& host, Where kind) {
    std::vector<std::unique_ptr<ViewPart>> parts;
    parts.push_back(std::make_unique<CalibrationPart>(host, kind));
    return parts;
  });
  CScopeView& live = shell.new_frame(Live)->view();
  live.set_picture({600, 400}, [](QPainter&, const ViewMap&) {});
  live.SetZoom({1, 1});
  CScopeView& still = *shell.open_image({.image = blank(600, 400)}, {.zoom = {1, 1}});
  const auto calibrate = [](CScopeView& view, const char* name, double coarse) {
    auto* const part = view.part<CalibrationPart>();
    part->OnCalibrate(coarse);
    ASSERT_TRUE(part->dialog());
    ui::control<QComboBox>(*part->dialog(), "magnification")->setEditText(name);
    ui::control<QLineEdit>(*part->dialog(), "actual_length")->setText("1");
    part->dialog()->accept();
    EXPECT_FALSE(part->dialog());
  };
  calibrate(live, "40X", 1);
  EXPECT_EQ(magnifications().index(), 0);
  // A pixel of this picture is as wide as two of the camera's largest picture, for which scales are stored.
  calibrate(live, "10X", 2);
  EXPECT_EQ(magnifications().index(), 1);
  calibrate(still, "4X", 1);  // a still picture has its own scale, so the current magnification stays
  EXPECT_EQ(magnifications().index(), 1);
  EXPECT_EQ(magnifications().table()[1].pixelsPerMetre, 2 * magnifications().table()[0].pixelsPerMetre);
  EXPECT_EQ(live.calibration(), 0) << "it comes with the next frame";
}

TEST_F(Options, a_magnification_measured_in_an_image_holds_for_the_camera) {
  FakeShell shell([](ViewHost& host, Where kind) {
    std::vector<std::unique_ptr<ViewPart>> parts;
    parts.push_back(std::make_unique<CalibrationPart>(host, kind));
    return parts;
  });
  const auto& calibrate = *std::ranges::find(measure_panes_module().commands, Cmd::Calibrate, &Command::id);
  const struct {
    CaptureInfo info;
    double scale, coarse;
  } images[] = {{{.binning = 2}, 0.5, 4}, {{.coarse = 1.5}, 0.5, 3}, {{}, 0.5, 2}, {{}, 1, 1}};
  for (const auto& [info, scale, coarse] : images) {
    CScopeView* const view = shell.open_image({.image = blank(600, 400), .info = info}, {.zoom = {1, 1}});
    if (scale != 1) view->image_moved(QTransform::fromScale(scale, scale));
    calibrate.run({.view = view});
    CCalibrateDlg* const dialog = view->part<CalibrationPart>()->dialog();
    ASSERT_TRUE(dialog);
    ui::control<QComboBox>(*dialog, "magnification")->setEditText("10X");
    ui::control<QLineEdit>(*dialog, "actual_length")->setText("1");
    dialog->accept();
    ASSERT_EQ(magnifications().table().size(), 1u);
    EXPECT_EQ(magnifications().table()[0].pixelsPerMetre, coarse * view->calibration());
    magnifications().put({}, -1);
  }
}

TEST_F(Options, the_objective_in_use_stays_the_same_one) {
  FakeShell shell;
  const std::vector<MagnEntry> table = {{"10X", 1e5, "mm"}, {"10X", 2e5, "mm"}, {"40X", 8e5, "mm"}};
  const auto edit = [&](std::function<void(CMagDlg&)> change) {
    magnifications().put(table, 1);
    QTimer::singleShot(0, [&] {
      auto* const dialog = dynamic_cast<CMagDlg*>(QApplication::activeModalWidget());
      ASSERT_TRUE(dialog);
      ui::control<ui::RowList>(*dialog, "list")->set_current_row(1);
      change(*dialog);
      dialog->accept();
    });
    edit_magnifications(nullptr);
  };
  ui::Answers answers;
  edit([](CMagDlg& dialog) { ui::control<QPushButton>(dialog, "up")->click(); });
  EXPECT_EQ(magnifications().table()[0], table[1]);
  EXPECT_EQ(magnifications().index(), 0);
  answers.boxes = {ui::Answer::Yes};
  edit([](CMagDlg& dialog) { ui::control<QPushButton>(dialog, "delete")->click(); });
  EXPECT_EQ(magnifications().table().size(), 2u);
  EXPECT_EQ(magnifications().index(), -1);

  // Importing a file of another kind changes nothing. After all magnifications were removed, importing the exported
  // file restores them.
  const QString other = data_.filePath("other.magn"), exported = data_.filePath("exported.magn");
  platform::write_file(other.toStdString(), std::vector<uint8_t>(100, 'x'));
  answers.boxes = {ui::Answer::Yes};
  answers.files = {{{other}}, {{exported}}};
  answers.asked.clear();
  edit([](CMagDlg& dialog) {
    ui::control<QPushButton>(dialog, "import")->click();
    ui::control<QPushButton>(dialog, "export")->click();
  });
  EXPECT_EQ(magnifications().table(), table);
  EXPECT_EQ(answers.asked.value(1), lintavo_string("ids_err_fileformat"));
  answers.boxes = {ui::Answer::Yes, ui::Answer::Yes};
  answers.files = {{{exported}}};
  edit([](CMagDlg& dialog) {
    ui::control<QPushButton>(dialog, "clear")->click();
    EXPECT_TRUE(dialog.entries().empty());
    ui::control<QPushButton>(dialog, "import")->click();
  });
  EXPECT_EQ(magnifications().table(), table);
}
