#include "app/process/adjust/module.h"

#include "app/bitmap/engine.h"
#include "app/process/adjust/adjust_dialog.h"
#include "app/process/adjust/auto_clipping_dialog.h"
#include "app/process/adjust/choice_dialog.h"
#include "app/process/commands/image_command.h"
#include "lintavo/lintavo.h"
#include "ui/modal.h"

namespace {

State editable(const Context& c) {
  return image_command_state(c);
}
void adjust(const Context& c) {
  run_adjustment(*c.view, c.number);
}

void OnColorQuantize(const Context& c) {
  ImageEdit edit(*c.view);
  if (!edit) return;
  const auto bits = ask_choice(c.view, CClrQuantDlg, edit.before().bits());
  if (!bits) return;
  apply_change(edit, format_text(lintavo_string("ids_pd_colorquantize"), *bits),
               [&](PackedDib& image) { return dib_set_bit_count(image, *bits); });
}

constexpr const char* kChannelNames[] = {"", "ids_red", "ids_green", "ids_blue"};

// OnFilterColor, OnExtractColor
void change_channel(const Context& c, const char* undo_key, int (*change)(PackedDib&, int)) {
  ImageEdit edit(*c.view);
  if (!edit) return;
  const auto channel = ask_choice(c.view, CColorDlg, kDibRed);
  if (!channel) return;
  apply_change(edit, format_text("%s: %s", lintavo_string(undo_key), lintavo_string(kChannelNames[*channel])),
               [&](PackedDib& image) { return change(image, *channel); });
}

// clang-format off
constexpr Command kCommands[] = {
    {30889, 30889, Image, "Brightness/Contr&ast...", nullptr, editable, adjust},  // OnBrightnessContrast
    {30890, 30890, Image, "C&olor...", nullptr, editable, adjust},                // OnAdjustColor
    {30892, 30892, Image, "&Gamma...", nullptr, editable, adjust},                // OnGamma
    {30891, 30891, Image, "&HMS...", nullptr, editable, adjust},                  // OnAdjustHms
    {30882, 30882, Image, "Color &Quantize...", nullptr, editable, OnColorQuantize},
    {30893, 30893, Image, "&Filter Color...", nullptr, editable,
     [](const Context& c) { change_channel(c, "ids_pd_filtercolor", dib_filter_color); }},
    {30894, 30894, Image, "&Extract Color...", nullptr, editable,
     [](const Context& c) { change_channel(c, "ids_pd_extractcolor", dib_extract_channel); }},
    {30904, 30904, kEverywhere, "&Auto Correction...", nullptr, nullptr,
     [](const Context&) { ui::Modal<CAutoClippingDlg>(shell().window()).run(); }},
};
// clang-format on

}  // namespace

const Module& adjust_module() {
  static const Module module{.commands = kCommands};
  return module;
}
