#include "app/process/filters/module.h"

#include "app/process/edit/image_command.h"
#include "app/process/filters/filter_job.h"
#include "app/process/filters/filter_sheet.h"
#include "app/process/filters/tool_dialog.h"
#include "imaging/bitmap/engine.h"
#include "imaging/tools/filters.h"
#include "lintavo/lintavo.h"
#include "ui/ask.h"

namespace {

int bits_of(const Context& c) {
  return c.view && !c.view->image().raw() ? c.view->image().bits() : 0;
}
State grey_or_colour(const Context& c) {
  return image_command_state(c, bits_of(c) == 8 || bits_of(c) == 24);
}
State colour(const Context& c) {
  return image_command_state(c, bits_of(c) == 24);
}

// The tools take the bytes of pixels for levels. Tells the user when they are not.
bool IsFilterableImage(const Context& c) {
  if (bits_of(c) == 24 || is_grey8_dib(c.view->image())) return true;
  ui::ask(c.view, lintavo_string("ids_unsupport_format"), ui::Ask::Information);
  return false;
}

void with_dialog(const Context& c) {
  if (IsFilterableImage(c)) run_tool_dialog(*c.view, c.id);
}

void direct(const Context& c, const char* undo_key, Result (*tool)(PackedDib&)) {
  if (IsFilterableImage(c)) (void)run_filter(*c.view, c.view, lintavo_string(undo_key), tool);
}

// clang-format off
constexpr Command kCommands[] = {
    {.id = Cmd::Filter, .where = Image, .text = "ids_menu_filter", .keys = "Shift+I", .state = grey_or_colour,
     .run = [](const Context& c) { run_filter_sheet(*c.view); }},
    {.id = Cmd::NonLocalMeans, .where = Image, .text = "ids_menu_non_local_means", .state = grey_or_colour,
     .run = with_dialog},
    {.id = Cmd::BilateralFilter, .where = Image, .text = "ids_menu_bilateral", .state = grey_or_colour,
     .run = with_dialog},
    {.id = Cmd::WienerFilter, .where = Image, .text = "ids_menu_wiener", .state = grey_or_colour,
     .run = [](const Context& c) { direct(c, "ids_den", ipex_adaptive_wiener); }},
    {.id = Cmd::EdgePreservingSmooth, .where = Image, .text = "ids_menu_edge_preserving_smooth", .state = colour,
     .run = with_dialog},
    {.id = Cmd::UnsharpMask, .where = Image, .text = "ids_menu_unsharp_mask", .state = grey_or_colour,
     .run = with_dialog},
    {.id = Cmd::LaplacianSharpen, .where = Image, .text = "ids_menu_laplacian_sharpen", .state = grey_or_colour,
     .run = [](const Context& c) { direct(c, "ids_sharpen", ipex_laplacian_sharpen); }},
    {.id = Cmd::DetailEnhance, .where = Image, .text = "ids_menu_detail_enhance", .state = colour,
     .run = with_dialog},
    {.id = Cmd::HistogramEqualization, .where = Image, .text = "ids_menu_histogram_equalization", .keys = "Shift+Q",
     .state = grey_or_colour, .run = with_dialog},
    {.id = Cmd::LocalColorCorrection, .where = Image, .text = "ids_menu_local_color_correction", .state = grey_or_colour,
     .run = with_dialog},
    {.id = Cmd::Amsr, .where = Image, .text = "ids_menu_amsr", .state = grey_or_colour,
     .run = [](const Context& c) { direct(c, "ids_amsr", ipex_amsr); }},
    {.id = Cmd::Deinterlace, .where = Image, .text = "ids_menu_deinterlace", .state = grey_or_colour,
     .run = [](const Context& c) { direct(c, "ids_deinterlace", ipex_deinterlace); }},
    {.id = Cmd::Decolorize, .where = Image, .text = "ids_menu_decolorize", .state = colour,
     .run = [](const Context& c) { direct(c, "ids_decolor", ipex_decolorize); }},
};
// clang-format on

}  // namespace

const Module& filters_module() {
  static const Module module{.commands = kCommands};
  return module;
}
