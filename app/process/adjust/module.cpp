#include "app/process/adjust/module.h"

#include "app/process/adjust/auto_clipping.h"
#include "app/process/adjust/auto_clipping_dialog.h"
#include "app/process/adjust/curve_dialog.h"
#include "app/process/adjust/level_dialogs.h"
#include "app/process/adjust/pseudo_color_dialog.h"
#include "app/process/edit/choice_dialog.h"
#include "app/process/edit/image_command.h"
#include "app/process/edit/tool.h"
#include "imaging/bitmap/engine.h"
#include "lintavo/lintavo.h"
#include "ui/modal.h"

namespace {

State editable(const Context& c) {
  return image_command_state(c);
}

// clang-format off
constexpr Tool kTools[] = {
    {.command = Cmd::BrightnessContrast, .text = "ids_menu_brightness_contrast", .state = editable,
     .undo_key = "ids_pd_bcadj",
     .run = [](PackedDib& image, const ToolValues& v) {
       const Result brightness = dib_brightness(image, v.at[0]);
       if (!succeeded(brightness)) return brightness;
       const Result contrast = dib_contrast(image, v.at[1]);
       return contrast == Result::Unchanged ? brightness : contrast;
     },
     .dialog = "IDD_ADJUSTBC", .sliders = {{{"brightness", -150, 150, 0}, {"contrast", -150, 150, 0}}},
     .neutral = true},
    {.command = Cmd::AdjustColor, .text = "ids_menu_adjust_color", .state = editable, .undo_key = "ids_pd_coloradj",
     .run = [](PackedDib& image, const ToolValues& v) {
       return dib_adjust_color(image, static_cast<DibColorModel>(v.choice), v.at[0], v.at[1], v.at[2]);
     },
     .dialog = "IDD_COLOR", .sliders = {{{"first", -100, 100, 0}, {"second", -100, 100, 0}, {"third", -100, 100, 0}}},
     .group = "models", .choices = {{{"rgb", "RGB"}, {"cmyk", "CMY"}, {"hsi", "HSI"}, {"hls", "HLS"}}},
     .neutral = true},
    {.command = Cmd::Gamma, .text = "ids_menu_gamma", .state = editable, .undo_key = "ids_pd_gammaadj",
     .run = [](PackedDib& image, const ToolValues& v) { return dib_gamma(image, v.at[0] / 10.0); },
     .dialog = "IDD_GAMMA", .sliders = {{{"gamma", 0, 30, 10}}}, .neutral = true, .tenths = true},
    {.command = Cmd::AdjustHms, .text = "ids_menu_adjust_hms", .state = editable, .undo_key = "ids_pd_hmsadj",
     .run = [](PackedDib& image, const ToolValues& v) { return dib_adjust_hms(image, v.at[0], v.at[1], v.at[2]); },
     .dialog = "IDD_HMS",
     .sliders = {{{"highlight", -100, 100, 0}, {"midtone", -100, 100, 0}, {"shadow", -100, 100, 0}}}, .neutral = true},
};
// clang-format on

template <class D>
void with_preview(const Context& c) {
  run_with_preview<D>(*c.view);
}

void OnColorQuantize(const Context& c) {
  ImageEdit edit(*c.view);
  if (!edit) return;
  const auto bits = ask_choice(c.view, CClrQuantDlg, edit.before().bits());
  if (!bits) return;
  (void)apply_change(edit, c.view, format_text(lintavo_string("ids_pd_colorquantize"), *bits),
                     [bits = *bits](PackedDib& image) { return dib_set_bit_count(image, bits); });
}

void run(const Context& c, const char* undo_key, Result (*change)(PackedDib&)) {
  (void)run_image_command(*c.view, lintavo_string(undo_key), change);
}

void stretch(const Context& c, const char* undo_key, const Clipping& clipping,
             Result (*change)(PackedDib&, double, double)) {
  constexpr double kUnits = kClippingUnits;
  const double low_fraction = clipping.low.read() / kUnits, high_bound = 1 - clipping.high.read() / kUnits;
  (void)run_image_command(*c.view, lintavo_string(undo_key),
                          [=](PackedDib& image) { return change(image, low_fraction, high_bound); });
}

constexpr const char* kChannelNames[] = {"", "ids_red", "ids_green", "ids_blue"};

void change_channel(const Context& c, const char* undo_key, Result (*change)(PackedDib&, DibChannel)) {
  ImageEdit edit(*c.view);
  if (!edit) return;
  const auto channel = ask_choice(c.view, CColorDlg, kDibRed);
  if (!channel) return;
  (void)apply_change(edit, c.view,
                     format_text("%s: %s", lintavo_string(undo_key), lintavo_string(kChannelNames[*channel])),
                     [=, from = static_cast<DibChannel>(*channel)](PackedDib& image) { return change(image, from); });
}

// clang-format off
constexpr Command kCommands[] = {
    {.id = Cmd::AutoLevel, .where = Image, .text = "ids_menu_auto_level", .state = editable,
     .run = [](const Context& c) { stretch(c, "ids_pd_autolevel", kLevelClipping, dib_auto_level); }},
    {.id = Cmd::AutoContrast, .where = Image, .text = "ids_menu_auto_contrast", .state = editable,
     .run = [](const Context& c) { stretch(c, "ids_pd_autocontrast", kContrastClipping, dib_auto_contrast); }},
    {.id = Cmd::GrayScale, .where = Image, .text = "ids_menu_gray_scale",
     .state = [](const Context& c) { return image_command_state(c, c.view && dib_is_color(c.view->image())); },
     .run = [](const Context& c) { run(c, "ids_pd_gray", dib_to_gray); }},
    {.id = Cmd::Invert, .where = Image, .text = "ids_menu_invert", .state = editable,
     .run = [](const Context& c) { run(c, "ids_pd_invert", dib_invert); }},
    {.id = Cmd::ColorQuantize, .where = Image, .text = "ids_menu_color_quantize", .state = editable,
     .run = OnColorQuantize},
    {.id = Cmd::FilterColor, .where = Image, .text = "ids_menu_filter_color", .state = editable,
     .run = [](const Context& c) { change_channel(c, "ids_pd_filtercolor", dib_filter_color); }},
    {.id = Cmd::ExtractColor, .where = Image, .text = "ids_menu_extract_color", .state = editable,
     .run = [](const Context& c) { change_channel(c, "ids_pd_extractcolor", dib_extract_channel); }},
    {.id = Cmd::Curve, .where = Image, .text = "ids_menu_tone_curve", .state = editable,
     .run = with_preview<CCurve3Dlg>},
    {.id = Cmd::Range, .where = Image, .text = "ids_menu_range", .keys = "Shift+R", .state = editable,
     .run = with_preview<CRangeDlg>},
    {.id = Cmd::Binary, .where = Image, .text = "ids_menu_binary", .keys = "Shift+B", .state = editable,
     .run = with_preview<CThresholdDlg>},
    {.id = Cmd::PseudoColor, .where = Image, .text = "ids_menu_pseudo_color",
     .state = [](const Context& c) { return image_command_state(c, c.view && !dib_is_color(c.view->image())); },
     .run = with_preview<CPseudoColorDlg>},
    {.id = Cmd::AutoClipping, .text = "ids_menu_auto_clipping",
     .run = [](const Context&) { ui::Modal<CAutoClippingDlg>(shell().window()).run(); }},
};
// clang-format on

}  // namespace

const Module& adjust_module() {
  static const std::vector<Command> commands = with_tools(
      kTools, [](const Context& c) { run_tool_dialog(*c.view, find_tool(kTools, c.id)); }, kCommands);
  static const Module module{.commands = commands};
  return module;
}
