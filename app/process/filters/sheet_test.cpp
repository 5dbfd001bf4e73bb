#include <gmock/gmock.h>

#include <QLineEdit>
#include <QListWidget>
#include <QMouseEvent>
#include <QSpinBox>
#include <filesystem>

#include "app/base/setting.h"
#include "app/base/user_file.h"
#include "app/process/filters/testing_filters.h"
#include "imaging/bitmap/engine.h"
#include "ui/page_sheet.h"
#include "ui/render.h"

using testing_dib::random_image;
using testing_dib::values_of;

namespace {

enum Page { kEnhance, kEdge, kMorphological, kKernel };

struct Sheet : FiltersTest {
  // Calls `opener`, which opens a dialog. `use` gets this dialog, and must close it.
  static void with_dialog(const std::function<void()>& opener, const std::function<void(QDialog&)>& use) {
    bool used = false;
    const QObject here;
    QTimer::singleShot(0, &here, [&] {
      used = true;
      use(*qobject_cast<QDialog*>(QApplication::activeModalWidget()));
    });
    opener();
    EXPECT_TRUE(used);
  }
  void in_sheet(CScopeView& view, const std::function<void()>& use, const char* end = "cancel") {
    with_dialog([&] { run(view, Cmd::Filter); },
                [&](QDialog& dialog) {
                  sheet = qobject_cast<ui::PageSheet*>(&dialog);
                  use();
                  click(dialog, end);
                });
  }
  QWidget& page() const { return *sheet->page(sheet->current()); }
  QSpinBox* spin(const char* name) const { return ui::control<QSpinBox>(page(), name); }
  QListWidget* kernels() const { return ui::control<QListWidget>(page(), "kernels"); }
  std::string chosen() const {
    const auto items = kernels()->selectedItems();
    return items.isEmpty() ? "" : items[0]->text().toStdString();
  }
  void in_editor(const char* button, const std::function<void(QDialog&)>& use) {
    with_dialog([&] { click(page(), button); }, use);
  }
  static void type(QDialog& editor, const char* name, const char* text) {
    auto* const edit = ui::control<QLineEdit>(editor, name);
    edit->selectAll();
    QKeyEvent key(QEvent::KeyPress, 0, {}, text);
    QApplication::sendEvent(edit, &key);
  }
  static void store(const char* section, const char* name, int value) {
    Setting<int>{std::string("Brenlow/") + section, name}.write(value);
  }

  ui::PageSheet* sheet = nullptr;
};

TEST_F(Sheet, OkRunsTheFilterOfThePageInFrontOnce) {
  const struct {
    Page page;
    std::vector<const char*> clicked;
    std::vector<std::pair<const char*, int>> numbers;
    const char* undo_key;
    Change expected;
  } cases[] = {
      {kEnhance,
       {"large", "high_gauss"},
       {{"passes", 2}, {"strength", 7}},
       "ids_pd_enhancement",
       [](PackedDib& i) { return dib_convolve(i, *dib_builtin_kernel("higauss 9x9"), 2, 7); }},
      {kEnhance,
       {"rank", "medium"},
       {{"rank_percent", 20}},
       "ids_pd_enhancement",
       [](PackedDib& i) { return dib_rank_filter(i, 5, 2, 20); }},
      {kEnhance,
       {"equalization", "log", "local"},
       {{"window", 9}},
       "ids_pd_enhancement",
       [](PackedDib& i) { return dib_equalize_tiles(i, kEqualizeLog, 9); }},
      // Passes and Strength keep their values from the first case, since all pages share them.
      {kEdge,
       {"vertical", "medium"},
       {},
       "ids_pd_edge",
       [](PackedDib& i) { return dib_convolve(i, *dib_builtin_kernel("vertedge 5x5"), 2, 7); }},
      {kMorphological,
       {"close", "circle_5"},
       {},
       "ids_pd_morphologic",
       [](PackedDib& i) { return dib_close(i, *dib_builtin_kernel("Circle 5x5"), 2); }},
      {kMorphological,
       {"distance"},
       {{"threshold", 20}},
       "ids_pd_morphologic",
       [](PackedDib& i) { return dib_distance_map(i, 20); }},
      {kKernel,
       {},
       {},
       "ids_pd_kernel",
       [](PackedDib& i) { return dib_convolve(i, *dib_builtin_kernel("higauss 5x5"), 2, 7); }},
      {kKernel,
       {"morphological", "dilate"},
       {{"passes", 1}},
       "ids_pd_kernel",
       [](PackedDib& i) { return dib_dilate(i, *dib_builtin_kernel("Circle 5x5"), 1); }},
  };
  const PackedDib original = random_image(31, 27, 8);
  for (int before = kEnhance; const auto& c : cases) {
    SCOPED_TRACE(&c - cases);
    CScopeView& view = open(original);
    const auto choose = [&] {
      EXPECT_EQ(sheet->current(), std::exchange(before, c.page));
      sheet->show_page(c.page);
      for (const char* name : c.clicked) click(page(), name);
      for (const auto& [name, number] : c.numbers) spin(name)->setValue(number);
    };
    in_sheet(view, choose);
    EXPECT_EQ(values_of(view.image()), values_of(original));
    in_sheet(
        view, [] {}, "ok");  // uses the values that the sheet stored in spite of Cancel
    EXPECT_EQ(values_of(view.image()), after(original, c.expected));
    EXPECT_THAT(names(view), testing::ElementsAre(testing::_, lintavo_string(c.undo_key).toStdString()));
  }
}

TEST_F(Sheet, FiltersLevelsWhateverHoldsThem) {
  // The pictures are inverted below. This makes the bright bar dark, so erosion must widen it.
  const auto level = [](int x, int) { return x > 9 && x < 15 ? 200 : 40; };
  PackedDib at8 = testing_dib::make_indexed(40, 30, 8, level), at24 = at8, coloured = at8;
  EXPECT_EQ(dib_set_bit_count(at24, 24), Result::Done);
  testing_dib::set_entry(coloured, 3, {1, 2, 3});
  const auto pixels = [](CScopeView& view) {
    PackedDib image = view.image();
    EXPECT_TRUE(succeeded(dib_set_bit_count(image, 24)));
    return values_of(image);
  };
  store("Morphological_Page", "StructTypeOne", kShapeCircle11);
  std::vector<std::vector<uint8_t>> shown;
  for (PackedDib image : {at24, at8, coloured}) {
    EXPECT_EQ(dib_invert(image), Result::Done);
    CScopeView& view = open(image);
    in_sheet(
        view,
        [&] {
          sheet->show_page(kMorphological);
          if (shown.size() < 2) return;
          click(*sheet, "ok");  // a question opens, and the answer is No
          EXPECT_TRUE(view.image().shares_with(image));
          answers.boxes = {ui::Answer::Yes};
        },
        "ok");
    shown.push_back(pixels(view));
    EXPECT_EQ(view.image().bits(), shown.size() == 2 ? 8 : 24);
    EXPECT_EQ(names(view).size(), 2u);
  }
  EXPECT_EQ(shown[0][3 * 5], 55);
  EXPECT_EQ(shown[1], shown[0]);
  EXPECT_EQ(shown[2], shown[0]);
  expect_told({"ids_pd_convertbit", "ids_pd_convertbit"});
}

TEST_F(Sheet, FiltersThatDoNothingAreGrey) {
  for (const char* section : {"Enhance_Page", "Edge_Page", "Morphological_Page"})
    store(section, "FilterType",
          std::string_view(section) == "Enhance_Page" ? kEnhanceFlatten
          : std::string_view(section) == "Edge_Page"  ? int{kEdgeVariance}
                                                      : int{kMorphWatershed});
  in_sheet(open(random_image(9, 9, 8)), [&] {
    for (const auto& [number, off, chosen] : {std::tuple{kEnhance, "flatten", "low_pass"},
                                              {kEdge, "variance", "sobel"},
                                              {kMorphological, "watershed", "erode"}}) {
      sheet->show_page(number);
      EXPECT_TRUE(ui::control(page(), off)->isVisible());
      EXPECT_FALSE(ui::control(page(), off)->isEnabled());
      EXPECT_TRUE(ui::control<QAbstractButton>(page(), chosen)->isChecked());
    }
  });
}

TEST_F(Sheet, UndoTakesBackItsOwnRunsAndCancelNone) {
  const PackedDib original = random_image(31, 27, 24);
  CScopeView& view = open(original);
  run(view, Cmd::Deinterlace);
  view.set_saved(true, true);
  const auto before = values_of(view.image());
  in_sheet(view, [&] {
    sheet->show_page(kEdge);
    click(*sheet, "apply");
    const auto once = values_of(view.image());
    click(*sheet, "apply");
    EXPECT_EQ(names(view).size(), 4u);
    click(*sheet, "undo");
    EXPECT_EQ(values_of(view.image()), once);
    click(*sheet, "undo");
    EXPECT_EQ(values_of(view.image()), before);
    EXPECT_EQ(names(view).size(), 2u);
    EXPECT_FALSE(view.image_modified());
    click(page(), "sobel");
    click(*sheet, "apply");
  });
  EXPECT_TRUE(view.image_modified());
  EXPECT_NE(values_of(view.image()), before);
  EXPECT_EQ(names(view).size(), 3u);
}

// The picture is deinterlaced, and then a filter runs three times. After that the history forgets the results of the
// deinterlacing and of the first run. Undo may take back only the third run: the entry before the second run's is now
// the original picture, so undoing the second run would lose the deinterlacing, too.
TEST_F(Sheet, UndoEndsWhereOlderStepsWereForgotten) {
  CScopeView& view = open(random_image(31, 27, 24));
  run(view, Cmd::Deinterlace);
  in_sheet(view, [&] {
    for (int i = 0; i < 3; ++i) click(*sheet, "apply");
    for (int i = 0; i < 2; ++i) view.undo_forget(1);
    for (int i = 0; i < 3; ++i) click(*sheet, "undo");
  });
  EXPECT_EQ(names(view).size(), 2u);
}

TEST_F(Sheet, ApplyAndOkFilterOnceEach) {
  store("Share_Data", "CurrentPage", kKernel);
  CScopeView& view = open(random_image(31, 27, 24));
  in_sheet(
      view, [&] { click(*sheet, "apply"); }, "ok");
  EXPECT_EQ(names(view).size(), 3u);
}

TEST_F(Sheet, ShowsTheOptionsOfTheFilter) {
  const struct {
    Page page;
    const char *filter, *options;
  } cases[] = {
      {kEnhance, "gauss", "small passes strength "},
      {kEnhance, "equalization", "linear local window "},
      {kEnhance, "median", "small passes "},
      {kEnhance, "rank", "small passes rank_percent "},
      {kEdge, "roberts", ""},
      {kEdge, "sculpt", "passes strength "},
      {kMorphological, "open", "square passes "},
      {kMorphological, "well", "small passes strength "},
      {kMorphological, "gradient", "small passes "},
      {kMorphological, "thinning", "threshold "},
      {kKernel, "morphological", "passes "},
  };
  in_sheet(open(random_image(9, 9, 8)), [&] {
    for (const auto& c : cases) {
      sheet->show_page(c.page);
      click(page(), c.filter);
      std::string shown;
      for (const char* name :
           {"small", "square", "linear", "local", "window", "passes", "strength", "rank_percent", "threshold"}) {
        if (const auto* option = page().findChild<QWidget*>(name); option && option->isVisible())
          shown += name + std::string(" ");
      }
      EXPECT_EQ(shown, c.options) << c.filter;
    }
    sheet->show_page(kMorphological);
  });
  in_sheet(open(random_image(9, 9, 24)), [&] {
    EXPECT_FALSE(ui::control(page(), "thinning")->isEnabled());
    EXPECT_TRUE(ui::control<QAbstractButton>(page(), "erode")->isChecked());
  });
}

TEST_F(Sheet, TheSampleFollowsValuesMouseAndPicture) {
  CScopeView& view = open(random_image(300, 200, 24));
  in_sheet(view, [&] {
    QWidget* const sample = ui::control(page(), "sample");
    const auto expect = [&](int x, int strength) {
      PackedDib part = dib_copy_rect(view.image(), x, 0, sample->width(), 200);
      EXPECT_EQ(dib_convolve(part, *dib_builtin_kernel("lopass 3x3"), 1, strength), Result::Done);
      const PackedDib seen = ui::from_qimage(sample->grab({0, 0, sample->width(), 200}).toImage());
      EXPECT_TRUE(values_of(seen) == values_of(part)) << x << ' ' << strength;
    };
    const auto mouse = [&](QEvent::Type type, QPointF at) {
      QMouseEvent event(type, at, at, Qt::LeftButton, Qt::LeftButton, {});
      QApplication::sendEvent(sample, &event);
    };
    expect(0, 1);
    spin("strength")->setValue(5);
    mouse(QEvent::MouseButtonPress, {100, 100});
    mouse(QEvent::MouseMove, {90, 50});
    expect(10, 5);
    mouse(QEvent::MouseMove, {-500, 50});
    click(*sheet, "apply");
    expect(300 - sample->width(), 5);
    sheet->show_page(kEdge);
    sheet->show_page(kEnhance);
    expect(0, 5);
  });
}

TEST_F(Sheet, LimitsWhatWasStored) {
  store("Share_Data", "CurrentPage", -7);
  store("Share_Data", "FirstOpen", 0);
  store("Share_Data", "Passes", -1);
  store("Enhance_Page", "FilterType", 77);
  store("Enhance_Page", "WindowSize", 0);
  store("Enhance_Page", "MedianRank", 1000);
  store("Kernel_Page", "ConvoluteStruct", 99);
  store("Kernel_Page", "MorphologicalStruct", -1);
  CScopeView& view = open(random_image(9, 9, 24));
  in_sheet(view, [&] {
    EXPECT_THAT((std::array{spin("passes")->value(), spin("window")->value(), spin("rank_percent")->value()}),
                testing::ElementsAre(1, 1, 100));
    EXPECT_TRUE(ui::control<QAbstractButton>(page(), "rank")->isChecked());
    sheet->show_page(kKernel);
    EXPECT_EQ(chosen(), "higauss 5x5");
    click(page(), "morphological");
    EXPECT_EQ(chosen(), "Circle 5x5");
    while (kernels()->count() > 0) {
      answers.boxes = {ui::Answer::Yes};
      click(page(), "delete");
    }
    answers.asked.clear();
    click(*sheet, "apply");
    click(page(), "edit");
    click(page(), "delete");
    expect_told({"ids_pd_nostructure", "ids_pd_nostructure", "ids_pd_nostructure"});
    EXPECT_FALSE(ui::control(*sheet, "undo")->isEnabled());  // no filter has run yet
  });
  EXPECT_EQ(names(view).size(), 1u);
}

TEST_F(Sheet, ANewKernelIsChosenAppliedAndKept) {
  store("Share_Data", "CurrentPage", kKernel);
  store("Share_Data", "Strength", 10);
  const PackedDib original = random_image(12, 9, 8);
  CScopeView& view = open(original);
  const auto make = [&] {
    EXPECT_EQ(kernels()->count(), 25);
    EXPECT_TRUE(std::filesystem::exists(user_file_path("morkernel.dat")));
    in_editor("new", [&](QDialog& editor) {
      click(editor, "ok");
      type(editor, "name", "Laplace");
      type(editor, "cell_0_0", "5");
      auto* const width = ui::control<QSpinBox>(editor, "width");
      width->stepBy(-10);
      EXPECT_EQ(width->value(), 1);
      width->setValue(0);
      click(editor, "ok");
      width->setValue(4);  // a new width clears the grid
      click(editor, "ok");
      type(editor, "cell_1_0", "1.5");
      click(editor, "ok");
      EXPECT_EQ(ui::control<QLineEdit>(editor, "cell_1_0")->selectedText(), "1.5");
      expect_told({"ids_pd_mustname", "ids_pd_kernelsize", "ids_pd_inputvalue", "ids_pd_wholenumber"});
      with_dialog([&] { click(editor, "fill"); }, [](QDialog& fill) { click(fill, "ok"); });
      type(editor, "cell_3_0", "-3");
      type(editor, "cell_0_2", "0");
      ui::control<QSpinBox>(editor, "y_offset")->setValue(8);  // the box limits this to the grid's last row
      click(editor, "ok");
    });
    EXPECT_EQ(kernels()->currentRow(), 9);
  };
  in_sheet(view, make, "ok");
  const DibKernel typed{4,
                        3,
                        1,
                        2,
                        0,
                        {{-1, 2}, {0, 2}, {1, 2}, {2, 2}, {-1, 1}, {0, 1}, {1, 1}, {2, 1}, {0, 0}, {1, 0}, {2, 0}},
                        {1, 1, 1, -3, 1, 1, 1, 1, 1, 1, 1},
                        ""};
  EXPECT_EQ(values_of(view.image()), after(original, [&](PackedDib& i) { return dib_convolve(i, typed, 1, 10); }));

  in_sheet(view, [&] {
    EXPECT_EQ(chosen(), "Laplace");
    in_editor("edit", [&](QDialog& editor) {
      EXPECT_EQ(ui::read_int(ui::control(editor, "cell_3_0")), -3);
      click(editor, "ok");  // nothing has changed, so no question opens
    });
    in_editor("edit", [&](QDialog& editor) {
      type(editor, "name", "WELL 3x3");
      answers.boxes = {ui::Answer::No, ui::Answer::Yes};
      click(editor, "ok");
      click(editor, "ok");
    });
    EXPECT_EQ(chosen(), "WELL 3x3");
    EXPECT_EQ(kernels()->count(), 26);
    answers.boxes = {ui::Answer::No, ui::Answer::Yes};
    click(page(), "delete");
    click(page(), "delete");
    expect_told({"ids_pd_overwrite", "ids_pd_overwrite", "ids_pd_deletesure", "ids_pd_deletesure"});
    EXPECT_EQ(chosen(), "higauss 5x5");
  });
  in_sheet(view, [&] {
    EXPECT_EQ(kernels()->count(), 25);
    EXPECT_TRUE(kernels()->findItems("well 3x3", Qt::MatchFixedString).isEmpty());
  });
}

TEST_F(Sheet, EndsWithItsWindowEvenUnderTheEditor) {
  store("Share_Data", "CurrentPage", kKernel);
  in_sheet(
      open(random_image(9, 9, 8)),
      [&] {
        in_editor("edit", [&](QDialog& editor) {
          delete shell.area.subWindowList().first();
          click(editor, "ok");
        });
        EXPECT_FALSE(sheet->isVisible());
      },
      "ok");
}

}  // namespace
