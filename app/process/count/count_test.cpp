// Tests counting in real windows, from the menu command to the list of objects.
#include <gmock/gmock.h>

#include <QCheckBox>
#include <QComboBox>
#include <QHeaderView>
#include <QLineEdit>
#include <QSpinBox>
#include <QTest>
#include <QToolButton>

#include "app/base/units.h"
#include "app/process/count/count_part.h"
#include "app/process/count/module.h"
#include "app/process/count/text_dib.h"
#include "app/process/edit/testing_commands.h"
#include "lintavo/lintavo.h"
#include "ui/ask.h"
#include "ui/render.h"
#include "ui/row_list.h"
#include "ui/testing_ui.h"

namespace {

using testing::ElementsAre;
using ui::control;

// The test picture has a small dark red square and a large dark blue one, on white. These are their places, with y from
// the top.
constexpr QRect kSmall(10, 10, 11, 11), kLarge(60, 20, 41, 41);
PackedDib squares() {
  return testing_dib::make24(120, 80, [](int x, int y) {
    testing_dib::Colour c{255, 255, 255};
    if (kSmall.contains(x, 79 - y)) c.r = 100, c.g = c.b = 0;
    if (kLarge.contains(x, 79 - y)) c.b = 100, c.g = c.r = 0;
    return c;
  });
}

QImage pixels(const CScopeView& view) {
  return ui::to_qimage(view.image()).copy();
}

struct Counting : CommandTest {
  Counting() : CommandTest(count_module()) {
    load_unit_file({});
    units().choose(0);
    save_count_setup({});
  }

  CScopeView& source(double calibration = 0) {
    return *shell.open_image({.image = squares(), .calibration = calibration}, {.zoom = {1, 1}, .path = "picture"});
  }
  // Counts the dark objects, and returns the window with the result. `choose` may change the options in the dialog.
  CScopeView& count(
      CScopeView& view, const std::function<void(ui::Dialog&)>& choose = [](ui::Dialog&) {}) {
    run(view, Cmd::CountOtsuDark, [&](ui::Dialog& dialog) {
      choose(dialog);
      EXPECT_TRUE(dialog.ok_button()->isEnabled());
      dialog.accept();
    });
    return *shell.active_view();
  }
  template <class D>
  static D* shown(CScopeView& view) {
    for (QDialog* dialog : view.findChildren<QDialog*>()) {
      if (auto* const found = dynamic_cast<D*>(dialog); found && found->isVisible()) return found;
    }
    return nullptr;
  }
  ui::RowList& list(CScopeView& view) {
    if (!shown<CCountResultDlg>(view)) run(view, Cmd::CountResult);
    return *control<ui::RowList>(*shown<CCountResultDlg>(view), "list");
  }
  std::vector<std::string> column(CScopeView& view, int index) {
    std::vector<std::string> cells;
    for (int row = 0; row < list(view).row_count(); ++row) cells.push_back(list(view).cell(row, index).toStdString());
    return cells;
  }
  int objects(CScopeView& view) { return static_cast<CountResultTable*>(list(view).model())->objects(); }

  static void mouse(CScopeView& view, QEvent::Type type, QPoint pixel, bool held = true) {
    const QPointF at = view.GetImageRect().topLeft() + pixel;
    QMouseEvent event(type, at, at, type == QEvent::MouseMove ? Qt::NoButton : Qt::LeftButton,
                      held ? Qt::LeftButton : Qt::NoButton, Qt::NoModifier);
    QCoreApplication::sendEvent(view.viewport(), &event);
  }
  static void drag(CScopeView& view, QPoint from, QPoint to) {
    mouse(view, QEvent::MouseButtonPress, from);
    mouse(view, QEvent::MouseMove, to);
    mouse(view, QEvent::MouseButtonRelease, to, false);
  }
  static bool highlighted(CScopeView& view, const QRect& square) {
    const QPoint at = view.GetImageRect().topLeft() + square.topLeft() + QPoint(1, 1);
    return view.viewport()->grab().toImage().pixel(at) == qRgb(1, 255, 1);
  }
};

TEST_F(Counting, OpensAWindowThatKeepsItsTool) {
  CScopeView& from = source();
  const QImage before = pixels(from);
  CScopeView& result = count(from);
  ASSERT_NE(&result, &from);
  EXPECT_EQ(pixels(from), before);
  EXPECT_TRUE(from.may_edit());
  EXPECT_FALSE(result.may_edit());
  EXPECT_THAT(names(result), ElementsAre("Object Count"));
  EXPECT_EQ(pixels(result).pixel(kLarge.topLeft()), qRgb(255, 0, 0));
  EXPECT_EQ(state(result, Cmd::CountOtsuDark), State::Enabled);
  EXPECT_EQ(state(result, Cmd::CountOtsuBright), State::Disabled);
  EXPECT_EQ(state(from, Cmd::CountResult), State::Disabled);
}

TEST_F(Counting, TakesPicturesOf24BitsAlone) {
  EXPECT_EQ(state(source(), Cmd::CountWatershed), State::Enabled);
  EXPECT_EQ(state(open(PackedDib::create(12, 8, 8)), Cmd::CountWatershed), State::Disabled);
}

TEST_F(Counting, AFailureIsTold) {
  const ui::Answers answers;
  // The engine can't count in raw frames. The user must be told so.
  CScopeView& view = open(PackedDib::create_raw(16, 16, 14, make_fourcc('Y', 'Y', 'Y', 'Y')));
  CountPart::of(view).open_tool(CountMode::Rgb);
  EXPECT_THAT(answers.asked, ElementsAre(lintavo_string("ids_action_failed")));
  EXPECT_FALSE(CountPart::of(view).choosing());
}

TEST_F(Counting, TheNextCountBeginsWithoutLimits) {
  count(source(), [](ui::Dialog& dialog) {
    control<QCheckBox>(dialog, "area")->setChecked(true);
    control<QLineEdit>(dialog, "area_min")->setText("150");
  });
  EXPECT_EQ(objects(*shell.active_view()), 1);
  CScopeView& next = count(source(), [](ui::Dialog& dialog) {
    EXPECT_TRUE(control<QCheckBox>(dialog, "area")->isChecked());
    EXPECT_EQ(control<QLineEdit>(dialog, "area_min")->text(), "");
  });
  EXPECT_EQ(objects(next), 2);
}

TEST_F(Counting, PictureAndListFollowCutsAndHistory) {
  CScopeView& view = count(source());
  EXPECT_EQ(objects(view), 2);
  count(view, [](ui::Dialog& dialog) {
    EXPECT_FALSE(dialog.ok_button()->isEnabled());
    control<QCheckBox>(dialog, "area")->setChecked(true);
    control<QLineEdit>(dialog, "area_min")->setText("150");
  });
  EXPECT_EQ(objects(view), 1);
  run(view, Cmd::SplitObjects);
  EXPECT_EQ(state(view, Cmd::SplitObjects), State::Checked);
  const QImage whole = pixels(view);
  view.set_saved(true, true);
  drag(view, {80, 30}, {80, 30});  // a click without a drag makes no cut
  EXPECT_EQ(names(view).size(), 1u);
  drag(view, {50, 30}, {110, 30});
  const QImage cut = pixels(view);
  EXPECT_EQ(cut.pixel(55, 30), qRgb(255, 0, 0));
  drag(view, {80, 10}, {80, 70});
  EXPECT_EQ(objects(view), 4);
  EXPECT_TRUE(view.image_modified());
  undo(view);
  EXPECT_EQ(std::pair(objects(view), pixels(view)), std::pair(2, cut));
  undo(view);
  EXPECT_EQ(std::pair(objects(view), pixels(view)), std::pair(1, whole));
  EXPECT_FALSE(view.image_modified());
  view.undo_to(2);
  view.undo_remove({2});
  EXPECT_EQ(std::pair(objects(view), pixels(view)), std::pair(2, cut));
  view.undo_remove({1});
  EXPECT_EQ(std::pair(objects(view), pixels(view)), std::pair(1, whole));
  view.set_mode(nullptr);  // chooses the hand, which ends splitting
  EXPECT_EQ(state(view, Cmd::SplitObjects), State::Enabled);
}

TEST_F(Counting, LimitsAndValuesAreInTheCurrentUnit) {
  units().choose(3);  // the unit is a millimetre, which has ten pixels
  ui::Answers answers;
  CScopeView& view = count(source(10000), [&](ui::Dialog& dialog) {
    EXPECT_EQ(control<QCheckBox>(dialog, "area")->text(), "Area (mm²)");
    control<QComboBox>(dialog, "label_type")->setCurrentIndex(static_cast<int>(CountLabelType::Area));
    control<QCheckBox>(dialog, "area")->setChecked(true);
    control<QLineEdit>(dialog, "area_min")->setText("2 mm");
    dialog.accept();
    EXPECT_THAT(answers.asked, ElementsAre(lintavo_string("ids_inputv")));
    // The minimum is larger than the maximum, so the count exchanges them.
    control<QLineEdit>(dialog, "area_min")->setText(" 2 ");
    control<QLineEdit>(dialog, "area_max")->setText("0.5");
  });
  EXPECT_THAT(column(view, 2), ElementsAre("1.21"));
  EXPECT_THAT(column(view, 1), ElementsAre("(1.50, 1.50)"));
  EXPECT_EQ(shown<CCountResultDlg>(view)->windowTitle(), "1 object");
  const QImage labelled = pixels(view);
  units().choose(0);
  EXPECT_THAT(column(view, 2), ElementsAre("121.00"));
  EXPECT_NE(pixels(view), labelled);
  units().choose(3);
  EXPECT_EQ(pixels(view), labelled);
  view.set_calibration(5000);
  EXPECT_THAT(column(view, 2), ElementsAre("4.84"));
  view.set_saved(true, true);
  emit units().changed();  // the labels' texts stay the same, so the image must not count as modified
  EXPECT_FALSE(view.image_modified());
}

TEST_F(Counting, ThePrintedSizeOfAPictureIsNoCalibration) {
  units().choose(3);
  PackedDib image = squares();
  image.set_resolution({2835, 2835});  // 72 dots per inch, as many programs write into their files
  CScopeView& view = count(
      open(image), [](ui::Dialog& dialog) { EXPECT_EQ(control<QCheckBox>(dialog, "area")->text(), "Area (px)"); });
  EXPECT_THAT(column(view, 2), testing::Contains("121.00"));
}

TEST_F(Counting, EachOfManyObjectsIsLabelled) {
  constexpr int kApart = 24;
  const PackedDib image = testing_dib::make24(40 * kApart, 30 * kApart, [](int x, int y) {
    const int v = x % kApart > 4 && y % kApart > 4 ? 0 : 255;
    return testing_dib::Colour{v, v, v};
  });
  const QImage picture = pixels(count(open(image)));
  for (int y = 0; y < picture.height(); y += kApart) {
    for (int x = 0; x < picture.width(); x += kApart) {
      int labelled = 0;
      for (int i = 0; i < kApart * kApart; ++i)
        // The objects are red. A label inverts their colour, so its pixels are cyan.
        labelled += picture.pixel(x + i % kApart, y + i / kApart) == qRgb(0, 255, 255);
      ASSERT_GT(labelled, 0) << x << ' ' << y;
    }
  }
}

TEST_F(Counting, AnInvertedNumberIsSeenOnEveryGround) {
  using Colour = testing_dib::Colour;
  for (const Colour ground : {Colour{0, 0, 0}, {90, 90, 90}, {128, 128, 128}, {255, 255, 255}, {200, 120, 60}}) {
    PackedDib image = testing_dib::make24(60, 30, [&](int, int) { return ground; });
    TextDib(image).text_dib_draw("19", 30, 15, 0, true);
    const QImage shown = QImage(image.view().rows, 60, 30, 180, QImage::Format_BGR888);
    const auto brightness = [&](int i) { return qGray(shown.pixel(i % 60, i / 60)); };
    int seen = 0;
    for (int i = 0; i < 60 * 30; ++i) seen += std::abs(brightness(i) - brightness(0)) >= 75;
    EXPECT_GT(seen, 30) << brightness(0);
  }
}

TEST_F(Counting, SelectedRowsAreLabelled) {
  CScopeView& view = count(source(), [](ui::Dialog& dialog) {
    control<QComboBox>(dialog, "label_mode")->setCurrentIndex(static_cast<int>(CountLabelMode::None));
  });
  count(view, [](ui::Dialog& dialog) { control<QComboBox>(dialog, "style")->setCurrentIndex(0); });
  const QImage plain = pixels(view);
  view.set_saved(true, true);
  list(view).set_current_row(column(view, 2)[0] == "1681.00" ? 0 : 1);
  EXPECT_NE(pixels(view).copy(kLarge), plain.copy(kLarge));
  EXPECT_TRUE(view.image_modified());
  EXPECT_EQ(pixels(view).copy(kSmall), plain.copy(kSmall));
  // The large object now has a label, but is still drawn as an outline: the second call of count() has chosen this
  // style.
  EXPECT_EQ(pixels(view).pixel(61, 21), plain.pixel(61, 21));
  list(view).set_current_row(2);  // the row of averages stands for no object, so nothing is labelled
  EXPECT_EQ(pixels(view), plain);
}

TEST_F(Counting, ListSortsAndExportsAsShown) {
  CScopeView& view = count(source());
  const auto click = [&](int section) {
    QHeaderView* const header = list(view).header();
    QTest::mouseClick(header->viewport(), Qt::LeftButton, {}, {header->sectionViewportPosition(section) + 20, 5});
  };
  click(2);
  EXPECT_THAT(column(view, 2), ElementsAre("121.00", "1681.00", "901.00"));
  click(2);
  EXPECT_THAT(column(view, 1), ElementsAre("(80.00, 40.00)", "(15.00, 15.00)", ""));
  const Sheet sheet = static_cast<CountResultTable*>(list(view).model())->sheet();
  EXPECT_THAT(sheet.titles, ElementsAre("No.", "Position", "Area", "Perimeter"));
  ASSERT_EQ(sheet.rows.size(), 2u);
  EXPECT_EQ(sheet.rows[0], (std::vector<SheetCell>{{"2", 2}, {"(80.00, 40.00)"}, {"1681.00", 1681}, {"160.00", 160}}));
  count(view, [](ui::Dialog& dialog) {
    control<QComboBox>(dialog, "fit")->setCurrentIndex(static_cast<int>(CountFit::Circle));
  });
  EXPECT_THAT(column(view, 0), ElementsAre("2", "1", "Average"));
  EXPECT_EQ(column(view, 2).back(), "18.18");
  EXPECT_EQ(column(view, 4).back(), "100.00");
  run(view, Cmd::CountResult);
  EXPECT_FALSE(shown<CCountResultDlg>(view));
}

TEST_F(Counting, ABoundThatIsStillBeingTypedGoesWithItsDialog) {
  CScopeView& from = source();
  run(from, Cmd::CountRgbHistogram);
  auto* const dialog = shown<CountToolDlg>(from);
  ASSERT_TRUE(dialog);
  auto* const edit = control<QSpinBox>(*dialog, "lower");
  edit->setFocus();
  edit->selectAll();
  QTest::keyClicks(edit, "50");
  dialog->reject();
  edit->interpretText();  // a box that loses the keyboard focus reads its text in this way
  EXPECT_FALSE(highlighted(from, kLarge));
}

TEST_F(Counting, RangesAreHighlightedOnTheScreenAlone) {
  CScopeView& from = source();
  from.ReplaceImage(squares(), "earlier");
  const QImage before = pixels(from);
  const auto type = [](QDialog& dialog, const char* bound, const char* text) {
    auto* const edit = control<QSpinBox>(dialog, bound);
    edit->setFocus();
    edit->selectAll();
    QTest::keyClicks(edit, text);
    QTest::keyClick(edit, Qt::Key_Return);
    return std::pair(control<QSpinBox>(dialog, "lower")->value(), control<QSpinBox>(dialog, "upper")->value());
  };
  run(from, Cmd::CountRgbHistogram);
  auto* dialog = shown<CountToolDlg>(from);
  ASSERT_TRUE(dialog);
  EXPECT_EQ(type(*dialog, "upper", "50"), std::pair(0, 50));  // the range of blue, which the dialog shows first
  EXPECT_EQ(type(*dialog, "lower", "300"), std::pair(50, 255));
  EXPECT_EQ(type(*dialog, "upper", "150"), std::pair(50, 150));
  EXPECT_TRUE(highlighted(from, kLarge));
  EXPECT_FALSE(highlighted(from, kSmall));
  EXPECT_EQ(pixels(from), before);
  undo(from);
  EXPECT_EQ(from.history().current(), 1);
  EXPECT_EQ(state(from, Cmd::CountOtsuDark), State::Disabled);
  dialog->accept();
  EXPECT_FALSE(highlighted(from, kLarge));
  CScopeView& view = *shell.active_view();
  EXPECT_THAT(column(view, 2), ElementsAre("1681.00"));

  // Cancel must also restore the engine's state. Splitting measures all objects again, so it would find other objects
  // if the state weren't restored.
  run(view, Cmd::CountRgbHistogram);
  dialog = shown<CountToolDlg>(view);
  EXPECT_FALSE(dialog->ok_button()->isEnabled());
  EXPECT_EQ(type(*dialog, "lower", "0"), std::pair(0, 150));
  dialog->reject();
  run(view, Cmd::SplitObjects);
  EXPECT_EQ(objects(view), 1);

  run(from, Cmd::CountHsvHistogram);
  mouse(from, QEvent::MouseMove, kLarge.center(), false);
  EXPECT_EQ(control<QLabel>(*shown<CountToolDlg>(from), "readout")->text(), "HSV: 171, 255, 100");
}  // when the test ends, the windows are closed while their dialogs are open

TEST_F(Counting, ClicksAddAndRemoveColours) {
  CScopeView& from = source();
  const auto click = [](CScopeView& view, const QRect& square) { drag(view, square.center(), square.center()); };
  run(from, Cmd::CountColorCube);
  auto* const dialog = shown<CountToolDlg>(from);
  EXPECT_FALSE(dialog->ok_button()->isEnabled());
  click(from, kSmall);
  click(from, kLarge);
  control<QToolButton>(*dialog, "remove")->click();
  click(from, kLarge);
  EXPECT_TRUE(highlighted(from, kSmall));
  EXPECT_FALSE(highlighted(from, kLarge));
  dialog->ok_button()->click();
  CScopeView& view = *shell.active_view();
  EXPECT_THAT(column(view, 2), ElementsAre("121.00"));
  for (const bool keep : {false, true}) {
    run(view, Cmd::CountColorCube);
    EXPECT_TRUE(highlighted(view, kSmall));
    EXPECT_FALSE(highlighted(view, kLarge));
    click(view, kLarge);
    keep ? shown<CountToolDlg>(view)->accept() : shown<CountToolDlg>(view)->reject();
    EXPECT_EQ(objects(view), keep ? 2 : 1);
  }
}

}  // namespace
