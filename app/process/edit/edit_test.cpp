#include <gmock/gmock.h>

#include <QDialog>
#include <QScreen>
#include <QSlider>
#include <QTest>
#include <QVBoxLayout>
#include <atomic>
#include <thread>

#include "app/process/edit/all_samples.h"
#include "app/process/edit/image_command.h"
#include "app/process/edit/live_preview.h"
#include "app/process/edit/made_of.h"
#include "app/process/edit/preview_dialog.h"
#include "app/process/edit/testing_commands.h"
#include "imaging/bitmap/engine.h"
#include "imaging/tools/opencv_run.h"
#include "lintavo/lintavo.h"
#include "morvessa/deep_samples.h"
#include "morvessa/kept.h"
#include "platform/event.h"
#include "ui/ask.h"
#include "ui/testing_ui.h"

using testing::ElementsAre;

namespace {

const Module kNone;

struct Preview : CommandTest {
  Preview() : CommandTest(kNone) {}
};

class SlowDialog : public PreviewDialog {
 public:
  SlowDialog(QWidget* parent, ImageEdit& edit, const std::atomic<bool>* done) : PreviewDialog(parent, edit) {
    auto* const page = new QVBoxLayout(this);
    page->addWidget(add<QSlider>("slider"));
    page->addWidget(add_buttons());
    preview_.show([done](PackedDib& image) {
      for (; !*done; std::this_thread::yield()) stop_if_cancelled();
      return dib_invert(image);
    });
  }
  QString undo_name() const override { return "slow"; }
};

}  // namespace

TEST_F(Preview, ok_shows_that_it_waits_and_leaves_cancel) {
  CScopeView& view = open(picture_of("11/11"));
  std::atomic<bool> done{false};
  for (const char* end : {"cancel", "ok"}) {
    QTimer::singleShot(0, &view, [&, end] {
      QWidget& dialog = *QApplication::activeModalWidget();
      const auto enabled = [&](const char* name) { return ui::control(dialog, name)->isEnabled(); };
      ui::control<QPushButton>(dialog, "ok")->click();
      EXPECT_TRUE(QTest::qWaitFor([&] { return !enabled("slider"); }, 60000));
      EXPECT_TRUE(ui::control(dialog, "progress")->isVisible());
      EXPECT_FALSE(enabled("ok"));
      EXPECT_TRUE(enabled("cancel"));
      QTest::keyClick(dialog.focusWidget() ? dialog.focusWidget() : &dialog, Qt::Key_Return);  // impatient
      EXPECT_TRUE(dialog.isVisible());
      done = *end == 'o';
      if (!done) ui::control<QPushButton>(dialog, end)->click();
    });
    run_with_preview<SlowDialog>(view, &std::as_const(done));
  }
  EXPECT_THAT(names(view), ElementsAre("Open", "slow"));
}

TEST_F(Preview, a_newer_preview_replaces_the_one_that_waits) {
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

TEST_F(Preview, a_preview_is_stopped_by_the_next_and_by_cancel_and_only_true_failures_are_told) {
  CScopeView& view = open(picture_of("11/11"));
  const ui::Answers answers;
  ImageEdit edit(view);
  QWidget dialog;
  std::atomic<int> begun{0}, ended{0};
  const auto endless = [&](PackedDib&) {
    ++begun;
    const Result result = run_opencv([] {
      for (;; std::this_thread::yield()) stop_if_cancelled();
    });
    ++ended;
    return result;
  };
  const auto wait_for = [](const auto& condition) { ASSERT_TRUE(QTest::qWaitFor(condition, 60000)); };
  {
    LivePreview preview(edit, &dialog);
    preview.show(endless);
    wait_for([&] { return begun == 1; });
    preview.show([](PackedDib&) { return Result::NoMemory; });
    wait_for([&] { return !answers.asked.empty(); });
    preview.when_shown([] { FAIL(); });  // OK tries again
    wait_for([&] { return answers.asked.size() == 2; });
    preview.show([](PackedDib&) { return Result::Failed; });
    wait_for([&] { return answers.asked.size() == 3; });
    preview.show(endless);
    wait_for([&] { return begun == 2; });
  }
  wait_for([&] { return ended == 2; });
  const QString memory = lintavo_string("ids_memory");
  EXPECT_THAT(answers.asked, ElementsAre(memory, memory, lintavo_string("ids_action_failed")));
}

TEST_F(Preview, a_command_records_what_is_done_and_tells_what_has_failed) {
  const ui::Answers answers;
  CScopeView& view = open(picture_of("11/11"));
  for (const Result result : {Result::Unchanged, Result::Stopped, Result::NoMemory, Result::Failed})
    EXPECT_EQ(run_image_command(view, "nothing", [=](PackedDib&) { return result; }), result);
  EXPECT_EQ(run_image_command(view, "invert", dib_invert), Result::Done);
  EXPECT_THAT(names(view), ElementsAre("Open", "invert"));
  EXPECT_THAT(answers.asked, ElementsAre(lintavo_string("ids_memory"), lintavo_string("ids_action_failed")));
}

TEST_F(Preview, a_dialog_stands_clear_of_the_picture_where_there_is_room) {
  CScopeView& view = open(picture_of("11/11"));
  view.frame()->window()->setGeometry(20, 40, 300, 200);
  QDialog dialog;
  dialog.setFixedSize(200, 100);
  place_beside_picture(dialog, view);
  EXPECT_FALSE(dialog.geometry().intersects(QRect(view.mapToGlobal(QPoint()), view.size())));
  EXPECT_TRUE(view.screen()->availableGeometry().contains(dialog.geometry()));
}

// A sky of fractions with a hot pixel far above white.
TEST(AllSamples, are_neither_cut_nor_rounded) {
  const auto sky = [](int x, int y) { return 1000 + static_cast<float>((7 * x + 5 * y) % 11) / 8; };
  PackedDib hot = testing_dib::make_indexed(12, 12, 8, [](int, int) { return 0; });
  hot.set_low_bits(hot);
  hot.set_level_scale({0, 65535});
  morvessa::keep_own_samples(hot, [&](int y, std::span<float> row) {
    for (int x = 0; x < 12; ++x) row[static_cast<size_t>(x)] = x == 3 && y == 3 ? 3e9f : sky(x, y);
  });
  ASSERT_TRUE(morvessa::spread_own_samples(hot, {1000, 1002}));
  const auto after = [&](const Change& change) {
    PackedDib image = hot;
    EXPECT_EQ(on_all_samples(change)(image), Result::Done);
    return image;
  };

  const PackedDib median = after([](PackedDib& image) { return dib_rank_filter(image, 3, 1, 50); });
  EXPECT_EQ(morvessa::OwnSamples(median).at(3, 4), 1000.75f);  // beside the hot pixel

  const PackedDib sharp =
      after([](PackedDib& image) { return dib_convolve(image, *dib_builtin_kernel("hipass 3x3"), 1, 10); });
  float expected = 9 * sky(8, 8);
  for (int i = 0; i < 9; ++i) expected -= i == 4 ? 0 : sky(7 + i % 3, 7 + i / 3);
  EXPECT_NE(std::clamp(expected, 1000.0f, 1001.25f), expected);
  EXPECT_EQ(morvessa::OwnSamples(sharp).at(8, 8), expected);

  const PackedDib turned = after([](PackedDib& image) { return dib_rotate(image, 45, kDibBilinear); });
  EXPECT_EQ(turned.view().row(0)[0], 255);
  EXPECT_EQ(morvessa::OwnSamples(turned).at(0, 0), 1002);  // so that a new Range still finds the sky
}

// A star of 20000 in a sky of 1000 with noise of an eighth; white is 1500.
TEST(AllSamples, take_part_in_a_blur_and_keep_their_fractions) {
  PackedDib image = testing_dib::make_indexed(9, 9, 8, [](int, int) { return 0; });
  image.set_low_bits(image);
  image.set_level_scale({0, 65535});
  morvessa::keep_own_samples(image, [](int y, std::span<float> row) {
    for (size_t x = 0; x < row.size(); ++x)
      row[x] = x == 4 && y == 4 ? 20000 : x == 8 && y == 4 ? NAN : x < 2 ? 1000.125f : 1000;
  });
  ASSERT_TRUE(morvessa::spread_own_samples(image, {900, 1500}));
  const Change blur = [](PackedDib& of) { return dib_convolve(of, *dib_builtin_kernel("lopass 3x3"), 1, 10); };
  ASSERT_EQ(on_all_samples(blur)(image), Result::Done);
  EXPECT_EQ(image.level_scale(), (LevelScale{900, 1500}));
  EXPECT_EQ(image.view().row(4)[3], 255);
  const morvessa::OwnSamples own(image);
  ASSERT_TRUE(own);
  EXPECT_NEAR(own.at(4, 4), 1000, .02);
  EXPECT_NEAR(own.at(4, 3), (7 * 1000 + 20000) / 8, 1);
  EXPECT_NEAR(own.at(8, 0), 1000.125, .02);
  EXPECT_TRUE(std::isnan(own.at(3, 7)) && !std::isnan(own.at(2, 7)));
}

TEST(AllSamples, have_the_ranks_that_are_seen) {
  PackedDib image = testing_dib::make_indexed(9, 9, 8, [](int x, int y) { return (37 * x + 101 * y) % 256; });
  image.set_low_bits(image);
  for (const LevelScale& scale : {LevelScale{0, 4095}, {4095, 0}}) {
    PackedDib own = image, shown = image;
    for (PackedDib* const each : {&own, &shown}) each->set_level_scale(scale);
    morvessa::keep_own_samples(own);
    const Change darker = [](PackedDib& of) { return dib_rank_filter(of, 3, 1, 30); };
    ASSERT_EQ(on_all_samples(darker)(own), Result::Done);
    ASSERT_EQ(darker(shown), Result::Done);
    EXPECT_EQ(testing_dib::values_of(own), testing_dib::values_of(shown)) << scale.white;
  }
}

TEST(MadeOf, KeepsWhatIsTrueOfAll) {
  const auto file = [](double calibration, int dots, uint8_t profile = 1) {
    ImageFile made{.image = PackedDib::create(1, 1, 24),
                   .calibration = calibration,
                   .kept = morvessa::keep_profile(morvessa::Bytes(profile, profile))};
    made.image.set_resolution({dots, dots});
    return facts_of(made);
  };
  constexpr int kScale = 2000000, kPaper = 10000;
  const ImageFacts foreign = file(0, kScale), confirmed = file(kScale, kScale), own = file(kScale, 0),
                   corrected = file(kScale / 2, kScale), paper = file(0, kPaper), bare = file(0, 0);
  const struct {
    ImageFacts one, other;
    double calibration;
    int dots;
  } rows[] = {
      {foreign, foreign, 0, kScale}, {foreign, confirmed, kScale, kScale},
      {own, foreign, kScale, 0},     {corrected, foreign, 0, 0},
      {paper, paper, 0, kPaper},     {own, bare, 0, 0},
  };
  for (const auto& row : rows) {
    const NewImage made = made_of(PackedDib::create(1, 1, 24), std::array{row.one, row.other});
    EXPECT_EQ(made.calibration, row.calibration) << &row - rows;
    EXPECT_EQ(made.image.resolution(), (Point32{row.dots, row.dots})) << &row - rows;
    EXPECT_EQ(made.kept->profile, morvessa::Bytes{1});
  }
  EXPECT_FALSE(made_of({}, std::array{own, file(kScale, 0, 2)}).kept);
}
