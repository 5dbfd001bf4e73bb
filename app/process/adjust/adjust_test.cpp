#include <gmock/gmock.h>

#include <QLabel>
#include <QLineEdit>
#include <QRadioButton>
#include <QSlider>
#include <QTest>

#include "app/process/adjust/auto_clipping_dialog.h"
#include "app/process/adjust/module.h"
#include "app/process/edit/testing_commands.h"
#include "imaging/bitmap/engine.h"
#include "lintavo/lintavo.h"
#include "ui/ask.h"
#include "ui/number_box.h"
#include "ui/testing_ui.h"

using testing::ElementsAre;
using testing_dib::bytes_of;
using testing_dib::random_image;

namespace {

struct Adjust : CommandTest {
  Adjust() : CommandTest(adjust_module()) {}

  CScopeView& view = open(random_image(37, 23, 24));
  const PackedDib original = view.image();

  bool shows(const PackedDib& image) {
    return QTest::qWaitFor([&] { return bytes_of(view.image()) == bytes_of(image); }, 60000);
  }
  PackedDib changed(const Change& change) {
    PackedDib image = original;
    EXPECT_TRUE(succeeded(change(image)));
    return image;
  }
};

QString text(ui::Dialog& dialog, const char* name) {
  return ui::control<QLabel>(dialog, name)->text();
}
void set(ui::Dialog& dialog, const char* slider, int value) {
  ui::control<QSlider>(dialog, slider)->setValue(value);
}

}  // namespace

TEST_F(Adjust, cancel_leaves_no_trace) {
  run(view, Cmd::BrightnessContrast, [&](ui::Dialog& dialog) {
    EXPECT_FALSE(dialog.ok_button()->isEnabled());
    set(dialog, "brightness", 20);
    EXPECT_TRUE(shows(changed([](PackedDib& image) { return dib_brightness(image, 20); })));
    set(dialog, "brightness", 40);
    EXPECT_TRUE(shows(changed([](PackedDib& image) { return dib_brightness(image, 40); })));
    set(dialog, "contrast", -30);  // the dialog is cancelled while the preview of this value is still running
    dialog.reject();
  });
  EXPECT_EQ(bytes_of(view.image()), bytes_of(original));
  EXPECT_THAT(names(view), ElementsAre("Open"));
  EXPECT_FALSE(view.image_modified());
  QTest::qWait(20);
  EXPECT_EQ(bytes_of(view.image()), bytes_of(original));
}

TEST_F(Adjust, ok_records_the_values_as_they_stand) {
  const struct {
    Cmd command;
    std::vector<std::pair<const char*, int>> sliders;
    Change expected;
    const char* name;
  } cases[] = {
      {Cmd::BrightnessContrast,
       {{"brightness", 20}, {"brightness", 40}, {"contrast", -30}},
       [](PackedDib& image) {
         return dib_brightness(image, 40) == Result::Done ? dib_contrast(image, -30) : Result::Failed;
       },
       "Brightness/Contrast"},
      {Cmd::BrightnessContrast,
       {{"brightness", 20}, {"brightness", 0}},
       [](PackedDib&) { return Result::Unchanged; },
       "Brightness/Contrast"},
      {Cmd::AdjustColor,
       {{"first", 10}, {"second", -20}, {"third", 30}},
       [](PackedDib& image) { return dib_adjust_color(image, kDibRgb, 10, -20, 30); },
       "Color"},
      {Cmd::Gamma, {{"gamma", 0}, {"gamma", 15}}, [](PackedDib& image) { return dib_gamma(image, 1.5); }, "Gamma: 1.5"},
      {Cmd::Gamma, {{"gamma", 15}, {"gamma", 10}}, [](PackedDib&) { return Result::Unchanged; }, "Gamma: 1.0"},
      {Cmd::AdjustHms,
       {{"highlight", -50}, {"midtone", 60}, {"shadow", 70}},
       [](PackedDib& image) { return dib_adjust_hms(image, -50, 60, 70); },
       "Highlight/Midtone/Shadow"},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    run(view, c.command, [&](ui::Dialog& dialog) {
      for (const auto& [slider, value] : c.sliders) set(dialog, slider, value);
      dialog.ok_button()->click();
    });
    EXPECT_EQ(bytes_of(view.image()), bytes_of(changed(c.expected)));
    EXPECT_THAT(names(view), ElementsAre("Open", c.name));
    EXPECT_EQ(view.image_modified(), bytes_of(view.image()) != bytes_of(original));
    undo(view);
    EXPECT_EQ(bytes_of(view.image()), bytes_of(original));
  }
}

TEST_F(Adjust, a_dragged_thumb_counts_when_it_is_let_go) {
  run(view, Cmd::Gamma, [&](ui::Dialog& dialog) {
    EXPECT_EQ(text(dialog, "gamma_value"), "1.0");
    auto* const slider = ui::control<QSlider>(dialog, "gamma");
    slider->setSliderDown(true);
    slider->setSliderPosition(23);
    EXPECT_EQ(text(dialog, "gamma_value"), "2.3");
    EXPECT_FALSE(dialog.ok_button()->isEnabled());
    slider->setSliderDown(false);
    EXPECT_TRUE(shows(changed([](PackedDib& image) { return dib_gamma(image, 2.3); })));
    set(dialog, "gamma", 10);
    EXPECT_TRUE(shows(original));
    dialog.reject();
  });
}

TEST_F(Adjust, another_colour_model_begins_anew) {
  run(view, Cmd::AdjustColor, [&](ui::Dialog& dialog) {
    set(dialog, "first", 50);
    const PackedDib red = changed([](PackedDib& image) { return dib_adjust_color(image, kDibRgb, 50, 0, 0); });
    EXPECT_TRUE(shows(red));
    ui::control<QRadioButton>(dialog, "hls")->click();
    EXPECT_EQ(text(dialog, "first_letter") + text(dialog, "second_letter") + text(dialog, "third_letter"), "HLS");
    EXPECT_EQ(text(dialog, "first_value"), "0");
    EXPECT_FALSE(dialog.ok_button()->isEnabled());
    EXPECT_TRUE(shows(red));  // the old preview stays until a slider moves
    set(dialog, "second", 25);
    dialog.accept();
  });
  EXPECT_TRUE(shows(changed([](PackedDib& image) { return dib_adjust_color(image, kDibHls, 0, 25, 0); })));
}

TEST_F(Adjust, the_window_closes_under_a_dialog) {
  run(view, Cmd::BrightnessContrast, [&](ui::Dialog& dialog) {
    set(dialog, "brightness", 40);
    delete view.frame()->parentWidget();
  });
}

TEST_F(Adjust, choices) {
  const struct {
    Cmd command;
    const char* button;
    Change expected;
    const char* name;  // the name of the undo entry, or null if the command has nothing to do
  } cases[] = {
      {Cmd::ColorQuantize, "bits_4", [](PackedDib& image) { return dib_set_bit_count(image, 4); },
       "Color Quantize: 4-bit"},
      {Cmd::ColorQuantize, "bits_24", [](PackedDib&) { return Result::Unchanged; }, nullptr},
      {Cmd::FilterColor, "blue", [](PackedDib& image) { return dib_filter_color(image, kDibBlue); },
       "Filter Color: Blue"},
      {Cmd::ExtractColor, "green", [](PackedDib& image) { return dib_extract_channel(image, kDibGreen); },
       "Extract Color: Green"},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.button);
    const size_t before = view.history().entries().size();
    run(view, c.command, [&](ui::Dialog& dialog) {
      ui::control<QRadioButton>(dialog, c.button)->click();
      dialog.accept();
    });
    const PackedDib expected = changed(c.expected);
    EXPECT_EQ(view.image().bits(), expected.bits());
    EXPECT_EQ(testing_dib::values_of(view.image()), testing_dib::values_of(expected));
    if (c.name) {
      EXPECT_EQ(names(view).back(), c.name);
      undo(view);
    } else {
      EXPECT_EQ(view.history().entries().size(), before);
    }
  }
}

TEST_F(Adjust, clipping_keeps_fractions) {
  ui::Answers answers;
  CAutoClippingDlg dialog(nullptr);
  auto* const box = ui::control<ui::NumberBox>(dialog, "low_level");
  EXPECT_EQ(box->text(), "0.0050");
  EXPECT_FALSE(dialog.ok_button()->isEnabled());
  box->selectAll();
  QTest::keyClicks(box, "0.1");
  dialog.accept();
  EXPECT_THAT(answers.asked, ElementsAre(lintavo_string("ids_outofrange")));
  EXPECT_NE(dialog.result(), QDialog::Accepted);
  box->selectAll();
  QTest::keyClicks(box, "0.0007");
  dialog.accept();
  EXPECT_EQ(dialog.result(), QDialog::Accepted);
  // The setting counts ten-thousandths.
  EXPECT_EQ(settings_section("Brenlow/Adjust").dword("low_level"), 7u);
  EXPECT_EQ(settings_section("Brenlow/Adjust").dword("high_contrast"), 50u);
}

TEST_F(Adjust, invert_and_gray_scale) {
  CScopeView& view = open(picture_of("123/456"));
  for (const auto& [command, result, name] :
       // The digit d stands for levels from 20 * d on, with ":" for 10 and ";" for 11. Invert turns a level into 255
       // minus that level.
       {std::tuple{Cmd::Invert, ";:9/876", "Invert"}, {Cmd::GrayScale, "123/456", "Gray Scale"}}) {
    run(view, command);
    EXPECT_EQ(digits_of(view.image()), result);
    EXPECT_THAT(names(view), ElementsAre("Open", name));
    undo(view);
    EXPECT_EQ(digits_of(view.image()), "123/456");
  }
  redo(view);
  EXPECT_EQ(view.image().bits(), 8);
  EXPECT_EQ(state(view, Cmd::GrayScale), State::Disabled);  // the picture is grey already
}

TEST_F(Adjust, auto_level_and_contrast_cut_what_the_user_has_set) {
  // The settings are in ten-thousandths of all samples. 5000 is above the limit, so 999 must be used: nearly a tenth.
  Setting<int>{"Brenlow/Adjust", "low_level"}.write(5000);
  Setting<int>{"Brenlow/Adjust", "high_contrast"}.write(900);
  const std::string dark = "0", most(10, '5'), bright = "9";
  CScopeView& view = open(picture_of(dark + most + most + bright));
  run(view, Cmd::AutoLevel);
  EXPECT_EQ(testing_dib::colour_of(view.image(), 1, 0).r, 0);
  undo(view);
  run(view, Cmd::AutoContrast);
  EXPECT_EQ(testing_dib::colour_of(view.image(), 1, 0).r, 255);
  EXPECT_THAT(names(view), ElementsAre("Open", "Auto Contrast"));
}
