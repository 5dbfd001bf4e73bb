#include <gmock/gmock.h>

#include <QDeadlineTimer>
#include <QSlider>
#include <thread>

#include "app/process/edit/image_command.h"
#include "app/process/filters/testing_filters.h"
#include "imaging/bitmap/engine.h"
#include "imaging/tools/filters.h"
#include "platform/cancel.h"

using testing_dib::random_image;
using testing_dib::values_of;

namespace {

using Tools = FiltersTest;

// Returns a picture with some noise, so that denoising changes something.
PackedDib noisy(int bits) {
  const auto level = [](int x, int y) { return 90 + 40 * (x > 20) + (x * x * 7 + y * 13 + x * y) % 9; };
  return bits == 8 ? testing_dib::make_indexed(41, 33, 8, level) : testing_dib::make24(41, 33, [&](int x, int y) {
    return testing_dib::Colour{level(x, y), level(y, x), level(x, y + 1) / 2};
  });
}

TEST_F(Tools, OkLeavesOneRunOnTheOriginalAndCancelNothing) {
  const struct {
    Cmd command;
    const char* undo_key;
    std::vector<std::pair<const char*, int>> slid;
    Change expected;
    const char* clicked = nullptr;
  } cases[] = {
      {tool("ids_menu_non_local_means"),
       "ids_den",
       {},
       [](PackedDib& i) { return ipex_nlm_denoise(i, 50 / 16.7f, 50 / 16.7f, 13, 7); }},
      {tool("ids_menu_non_local_means"),
       "ids_den",
       {{"strength", 100}, {"template_window", 8}, {"search_window", 100}},
       [](PackedDib& i) { return ipex_nlm_denoise(i, 100 / 16.7f, 100 / 16.7f, 3, 15); }},
      {tool("ids_menu_non_local_means"), "ids_den", {{"strength", 1}}, [](PackedDib&) { return Result::Unchanged; }},
      {tool("ids_menu_non_local_means"),
       "ids_den",
       {{"strength", 90}, {"search_window", 1}},
       [](PackedDib& i) { return ipex_nlm_denoise(i, 50 / 16.7f, 50 / 16.7f, 13, 7); },
       "defaults"},
      {tool("ids_menu_bilateral"),
       "ids_den",
       {{"value_domain", 7}},
       [](PackedDib& i) { return ipex_bilateral(i, 7, 20); }},
      {tool("ids_menu_histogram_equalization"),
       "ids_pd_histogram",
       {{"strength", 150}},
       [](PackedDib& i) { return ipex_clahe(i, 150); }},
      {tool("ids_menu_unsharp_mask"),
       "ids_sharpen",
       {{"radius", 2}, {"amount", 3}},
       [](PackedDib& i) { return ipex_unsharp_mask(i, 2, 5, 3); }},
      {tool("ids_menu_local_color_correction"),
       "ids_llc",
       {{"strength", 80}},
       [](PackedDib& i) { return ipex_local_color_correction(i, 21); }},
      {tool("ids_menu_edge_preserving_smooth"),
       "ids_smooth",
       {{"range_sigma", 10}},
       [](PackedDib& i) { return ipex_edge_preserving_smooth(i, kSmoothRecursive, 60, 10); }},
      {tool("ids_menu_edge_preserving_smooth"),
       "ids_smooth",
       {},
       [](PackedDib& i) { return ipex_edge_preserving_smooth(i, kSmoothNormalizedConvolution, 60, 40); },
       "normalized_convolution"},
      {tool("ids_menu_detail_enhance"),
       "ids_detailenhance",
       {{"spatial_sigma", 9}},
       [](PackedDib& i) { return ipex_detail_enhance(i, 9, 40); }},
  };
  const PackedDib original = noisy(24);
  for (const auto& c : cases) {
    SCOPED_TRACE(&c - cases);
    CScopeView& view = open(original);
    const auto expected = after(original, c.expected);
    for (const char* end : {"cancel", "ok"}) {
      EXPECT_EQ(values_of(view.image()), values_of(original));
      EXPECT_EQ(names(view).size(), 1u);
      run(view, c.command, [&](ui::Dialog& dialog) {
        for (const auto& [name, position] : c.slid) ui::control<QSlider>(dialog, name)->setValue(position);
        if (c.clicked) click(dialog, c.clicked);
        if (*end == 'c') {  // Cancel doesn't wait for the preview as OK does, so the test waits
          for (const QDeadlineTimer limit(20000); values_of(view.image()) != expected && !limit.hasExpired();) {
            // This code runs inside a posted event. Without this call, Qt would deliver no other posted events before
            // the code has ended.
            QApplication::sendPostedEvents();
            QApplication::processEvents(QEventLoop::AllEvents, 10);
          }
          EXPECT_TRUE(values_of(view.image()) == expected);
        }
        click(dialog, end);
      });
    }
    EXPECT_EQ(values_of(view.image()), expected);
    EXPECT_THAT(names(view), testing::ElementsAre(testing::_, lintavo_string(c.undo_key).toStdString()));
  }
  expect_told({});
}

TEST_F(Tools, WithoutADialogRecordOneEntryOrTellWhyNot) {
  const struct {
    Cmd command;
    int bits;
    const char* undo_key;
    Change expected;
  } cases[] = {
      {tool("ids_menu_wiener"), 8, "ids_den", ipex_adaptive_wiener},
      {tool("ids_menu_laplacian_sharpen"), 24, "ids_sharpen", ipex_laplacian_sharpen},
      {tool("ids_menu_amsr"), 24, "ids_amsr", ipex_amsr},
      {Cmd::Deinterlace, 8, "ids_deinterlace", ipex_deinterlace},
      {Cmd::Decolorize, 24, "ids_decolor", ipex_decolorize},
  };
  for (const auto& c : cases) {
    CScopeView& view = open(noisy(c.bits));
    run(view, c.command);
    EXPECT_EQ(values_of(view.image()), after(noisy(c.bits), c.expected)) << c.undo_key;
    EXPECT_THAT(names(view), testing::ElementsAre(testing::_, lintavo_string(c.undo_key).toStdString()));
  }
  CScopeView& line = open(random_image(9, 1, 24));
  run(line, Cmd::Deinterlace);
  expect_told({"ids_action_failed"});
  EXPECT_EQ(names(line).size(), 1u);
}

TEST_F(Tools, WorkOnLevelsNotOnIndexes) {
  PackedDib negative = noisy(8), levels = negative;
  EXPECT_EQ(dib_invert(negative), Result::Done);
  const DibEdit edit = levels.edit();
  for (int y = 0; y < edit.height; ++y)
    std::transform(edit.row(y), edit.row(y) + edit.width, edit.row(y), [](uint8_t v) { return 255 - v; });
  PackedDib coloured = negative;
  testing_dib::set_entry(coloured, 3, {1, 2, 3});
  CScopeView &few = open(random_image(9, 9, 4)), &indexed = open(coloured);
  for (const Command& command : module.commands) {
    SCOPED_TRACE(command.text.key);
    EXPECT_EQ(state(few, command.id), State::Disabled);
    CScopeView &grey = open(negative), &same = open(levels);
    if (command.id == Cmd::Filter || state(grey, command.id) == State::Disabled) continue;
    for (CScopeView* const view : {&grey, &same}) {
      const Cmd id = command.id;
      QTimer::singleShot(0, view, [] {  // some commands open no dialog with OK, but only the progress dialog
        const QWidget* const dialog = QApplication::activeModalWidget();
        if (auto* const ok = dialog ? dialog->findChild<QAbstractButton*>("ok") : nullptr) ok->click();
      });
      run(*view, id);
    }
    EXPECT_NE(values_of(grey.image()), values_of(levels));
    EXPECT_EQ(values_of(grey.image()), values_of(same.image()));
    EXPECT_EQ(testing_dib::colour_of(grey.image(), 9, 9), testing_dib::colour_of(same.image(), 9, 9));
    run(indexed, command.id);
    expect_told({"ids_unsupport_format"});
  }
  EXPECT_EQ(values_of(indexed.image()), values_of(coloured));
}

TEST_F(Tools, ALongRunEndsWithCancelOrWithItsWindow) {
  const Change endless = [](PackedDib& image) {
    while (!platform::cancelled()) std::this_thread::yield();
    return dib_invert(image);
  };
  CScopeView& view = open(noisy(8));
  QTimer::singleShot(0, [] { click(*QApplication::activeModalWidget(), "cancel"); });
  EXPECT_EQ(run_image_command(view, "endless", endless), Result::Stopped);
  EXPECT_EQ(values_of(view.image()), values_of(noisy(8)));
  EXPECT_EQ(names(view).size(), 1u);
  QTimer::singleShot(0, [&] { delete shell.area.subWindowList().first(); });
  EXPECT_EQ(run_image_command(view, "endless", endless), Result::Stopped);
  expect_told({});
}

}  // namespace
