// Tests focus stacking, from the command to the new window.
#include <QComboBox>
#include <QLabel>
#include <QSlider>

#include "app/process/combine/edf_wizard.h"
#include "app/process/combine/module.h"
#include "app/process/combine/testing_jobs.h"

namespace {

using testing::ElementsAre;

void choose(QDialog& wizard, EdfMethod method) {
  ui::control<QComboBox>(wizard, "method")->setCurrentIndex(static_cast<int>(method));
  press(wizard, {"next"});
}

void finish_sharpest(QDialog& wizard) {
  choose(wizard, EdfMethod::Sharpest);
  press(wizard, {"next", "none", "finish"});
}

struct EdfWizard : JobTest {
  EdfWizard() : JobTest(combine_module()) {}
  static EdfCommand ask(const Step& step) {
    QTimer::singleShot(0, [&] { step(*qobject_cast<QDialog*>(QApplication::activeModalWidget())); });
    ImageList none;
    return ask_edf_command(EdfOrigin::Given, none).value();
  }
  static std::vector<int> gains(const EdfCommand& command) {
    return {command.options.brightness, command.options.foreground, command.options.background};
  }
};

TEST_F(EdfWizard, EachMethodHasItsOwnValues) {
  const auto through = [](QDialog& wizard) { press(wizard, {"next", "next", "finish"}); };
  EdfCommand command = ask(through);
  EXPECT_EQ(command.method, EdfMethod::Sharpest);
  EXPECT_EQ(command.align, EdfAlign::None);
  EXPECT_THAT(gains(command), ElementsAre(107, 125, 93));

  // The stored 999 is limited to 240. The user chooses values for two other methods first, and then the method
  // Sharpest. Those values must not count.
  Setting<int>{"EdfPyd", "Background0"}.write(999);
  command = ask([](QDialog& wizard) {
    choose(wizard, EdfMethod::Frequency);
    press(wizard, {"auto_ref", "back"});
    choose(wizard, EdfMethod::Weighted);
    press(wizard, {"defaults", "back"});
    finish_sharpest(wizard);
  });
  EXPECT_THAT(gains(command), ElementsAre(107, 125, 240));
  Setting<int>{"Edf", "Method"}.write(1);
  EXPECT_THAT(gains(ask(through)), ElementsAre(110, 150, 90));

  Setting<int>{"Edf", "Method"}.write(7);
  command = ask([](QDialog& wizard) { press(wizard, {"next", "finish"}); });
  EXPECT_EQ(command.method, EdfMethod::Frequency);
  EXPECT_TRUE(command.options.auto_ref);
  EXPECT_FALSE(ask([](QDialog& wizard) { press(wizard, {"next", "auto_ref", "finish"}); }).options.auto_ref);
  EXPECT_FALSE(Setting<bool>("Edf", "AutoRef", true).read());
}

TEST_F(EdfWizard, TheAngleStaysWhereItWasPut) {
  for (const auto& [stored, tenths, kept] :
       {std::tuple(1, 1, 1), {101, 10, 101}, {102, 10, 102}, {150, 54, 150}, {201, 100, 201}, {202, 10, 101}}) {
    Setting<int>{"EdfAlign", "MaxAngleP"}.write(stored);
    const EdfCommand command = ask([tenths = tenths](QDialog& wizard) {
      press(wizard, {"next", "next", "shift_scale"});
      EXPECT_FALSE(ui::control(wizard, "angle")->isEnabled());
      press(wizard, {"shift_scale_rotate"});
      EXPECT_EQ(ui::control<QLabel>(wizard, "angle_value")->text(), QString::number(tenths / 10., 'f', 1) + "°");
      press(wizard, {"finish"});
    });
    EXPECT_EQ(command.align, EdfAlign::ShiftScaleRotate);
    EXPECT_EQ(command.options.max_angle, tenths);
    EXPECT_EQ(Setting<int>("EdfAlign", "MaxAngleP").read(), kept);
  }
}

TEST_F(EdfWizard, FusesWindowsAndTheGallery) {
  open("a", specimen(0, 0), 2500);
  open("grey", blank(320, 240, 8));  // the command takes only images of 24 bits
  EXPECT_FALSE(enabled(Cmd::Edf, Image));
  open("b", blank(320, 240, 24), 2500);
  CScopeView* const small = open("small", blank(32, 24, 24));
  const QString mismatch = format_text(lintavo_string("ids_imagesizenotsame"), "small");
  const CScopeView* fused = run(Cmd::Edf, Image, {[](QDialog& wizard) {
                                  press(wizard, {"add_all", "next"});
                                  finish_sharpest(wizard);
                                }});
  ASSERT_TRUE(fused);
  EXPECT_EQ(fused->calibration(), 2500);
  EXPECT_THAT(answers.asked, ElementsAre(mismatch));

  const CExhibitView gallery;
  EXPECT_FALSE(run(Cmd::Edf, Gallery, {finish_sharpest}));
  EXPECT_THAT(answers.asked, ElementsAre(mismatch));
  delete small->frame()->parentWidget();
  open("c", blank(320, 240, 24));
  fused = run(Cmd::Edf, Gallery, {finish_sharpest});
  ASSERT_TRUE(fused);
  EXPECT_EQ(fused->calibration(), 0);
}

TEST_F(EdfWizard, NamesTheFileThatFailsOrWasLeftOut) {
  const PackedDib good = specimen(0, 0, 64, 48);
  const auto told = [&](const std::vector<PackedDib>& files) {
    browse(files);
    const bool opened = run(Cmd::Edf, Browser, {finish_sharpest});
    EXPECT_EQ(answers.asked.size(), opened ? 0 : 1);
    return answers.asked.join("").replace(folder->path(), "");
  };
  EXPECT_EQ(told({good, good}), "");
  EXPECT_EQ(told({good, {}}), lintavo_string("ids_err_openfile") + ": /1.tif");
  EXPECT_EQ(told({good, good, blank(9, 9, 24)}), format_text(lintavo_string("ids_imagesizenotsame"), "/2.tif"));
  EXPECT_EQ(told({513, blank(2, 2, 24)}), format_text(lintavo_string("ids_maxedf"), 512));

  const auto by_features = [](QDialog& wizard) {
    choose(wizard, EdfMethod::Frequency);
    press(wizard, {"finish"});
  };
  browse({specimen(0, 0), specimen(400, 160), specimen(0, 0)});
  const CScopeView* fused = run(Cmd::Edf, Browser, {by_features});
  ASSERT_TRUE(fused);
  EXPECT_EQ(fused->calibration(), 2500);
  EXPECT_THAT(answers.asked, ElementsAre(format_text(lintavo_string("ids_edf_part"), folder->filePath("1.tif"))));
  while (!windows.views().empty()) delete windows.views()[0]->frame()->parentWidget();
  open("a", specimen(0, 0), 2500);
  open("something else", specimen(400, 160));
  open("b", specimen(0, 0), 2500);
  const CExhibitView gallery;
  fused = run(Cmd::Edf, Gallery, {by_features});
  ASSERT_TRUE(fused);
  EXPECT_EQ(fused->calibration(), 2500);
}

TEST_F(EdfWizard, CapturedFramesOutlastAFailure) {
  CScopeView& live = open_camera();
  dovrin_put_magnification(current_live_run()->handle(), 2500.7);
  const auto capture = [&](QDialog& wizard) {
    press(wizard, {"capture", "clear"});
    live.set_selection(QRectF(8, 8, 32, 24));
    press(wizard, {"capture", "capture"});
    live.set_selection({});
    press(wizard, {"capture", "next"});
    // This method fails, since the frames show a plain gradient, without features by which it could align them.
    choose(wizard, EdfMethod::Frequency);
    press(wizard, {"finish"});
  };
  const auto again = [](QDialog& wizard) {
    EXPECT_EQ(ui::control<QLabel>(wizard, "count")->text(), "2");
    press(wizard, {"next"});
    finish_sharpest(wizard);
  };
  const CScopeView* const fused = run(Cmd::Edf, Live, {capture, again});
  ASSERT_TRUE(fused);
  EXPECT_EQ(fused->image().width(), 32);
  EXPECT_EQ(fused->calibration(), 2500);
  EXPECT_THAT(answers.asked, ElementsAre(lintavo_string("ids_imagesizemismatch"), lintavo_string("ids_err_generic")));
}

}  // namespace
