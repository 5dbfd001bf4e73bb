#include "app/process/filters/module.h"

#include "app/process/edit/image_command.h"
#include "app/process/edit/tool.h"
#include "app/process/filters/filter_sheet.h"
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
State bits_24(const Context& c) {
  return image_command_state(c, bits_of(c) == 24);
}

template <Result (*filter)(PackedDib&)>
Result plain(PackedDib& image, const ToolValues&) {
  return filter(image);
}

Result non_local_means(PackedDib& image, const ToolValues& v) {
  if (v.at[0] == 1) return Result::Unchanged;  // at 1 the filter is switched off
  const float h = static_cast<float>(v.at[0]) / 16.7f;
  return ipex_nlm_denoise(image, h, h, v.at[1] / 4 | 1, v.at[2] / 7 | 1);
}

// clang-format off
constexpr Tool kTools[] = {
    {.command = Cmd::Denoise, .text = "ids_menu_non_local_means", .state = grey_or_colour, .undo_key = "ids_den",
     .run = non_local_means, .dialog = "IDD_NLM",
     .sliders = {{{"strength", 1, 100, 50}, {"template_window", 1, 100, 50}, {"search_window", 1, 100, 50}}},
     .defaults = true},
    {.command = Cmd::Denoise + 1, .text = "ids_menu_bilateral", .state = grey_or_colour, .undo_key = "ids_den",
     .run = [](PackedDib& image, const ToolValues& v) { return ipex_bilateral(image, v.at[0], v.at[1]); },
     .dialog = "IDD_BF", .sliders = {{{"value_domain", 1, 10, 5}, {"space_domain", 1, 100, 20}}}},
    {.command = Cmd::Denoise + 2, .text = "ids_menu_wiener", .state = grey_or_colour, .undo_key = "ids_den",
     .run = plain<ipex_adaptive_wiener>},
    {.command = Cmd::Denoise + 3, .text = "ids_menu_edge_preserving_smooth", .state = bits_24, .undo_key = "ids_smooth",
     .run = [](PackedDib& image, const ToolValues& v) {
       const SmoothKind kind = v.choice == 0 ? kSmoothRecursive : kSmoothNormalizedConvolution;
       return ipex_edge_preserving_smooth(image, kind, v.at[0], v.at[1]);
     },
     .dialog = "IDD_EDGEPRESERVINGSMOOTH", .sliders = {{{"spatial_sigma", 0, 200, 60}, {"range_sigma", 0, 100, 40}}},
     .group = "filter", .choices = {{{"recursive"}, {"normalized_convolution"}}}},

    {.command = Cmd::Sharpen, .text = "ids_menu_unsharp_mask", .state = grey_or_colour, .undo_key = "ids_sharpen",
     .run = [](PackedDib& image, const ToolValues& v) { return ipex_unsharp_mask(image, v.at[0], v.at[1], v.at[2]); },
     .dialog = "IDD_UNSHARPMASK", .sliders = {{{"radius", 1, 5, 1}, {"threshold", 1, 255, 5}, {"amount", 1, 255, 1}}}},
    {.command = Cmd::Sharpen + 1, .text = "ids_menu_laplacian_sharpen", .state = grey_or_colour,
     .undo_key = "ids_sharpen", .run = plain<ipex_laplacian_sharpen>},
    {.command = Cmd::Sharpen + 2, .text = "ids_menu_detail_enhance", .state = bits_24, .undo_key = "ids_detailenhance",
     .run = [](PackedDib& image, const ToolValues& v) { return ipex_detail_enhance(image, v.at[0], v.at[1]); },
     .dialog = "IDD_DETAILENHANCE", .sliders = {{{"spatial_sigma", 0, 200, 60}, {"range_sigma", 0, 100, 40}}}},

    {.command = Cmd::Enhance, .text = "ids_menu_histogram_equalization", .keys = "Shift+Q", .state = grey_or_colour,
     .undo_key = "ids_pd_histogram",
     .run = [](PackedDib& image, const ToolValues& v) { return ipex_clahe(image, v.at[0]); },
     .dialog = "IDD_CLAHE", .sliders = {{{"strength", 1, 200, 10}}}},
    {.command = Cmd::Enhance + 1, .text = "ids_menu_local_color_correction", .state = grey_or_colour,
     .undo_key = "ids_llc",
     .run = [](PackedDib& image, const ToolValues& v) { return ipex_local_color_correction(image, 101 - v.at[0]); },
     .dialog = "IDD_LLC", .sliders = {{{"strength", 1, 100, 50}}}},
    {.command = Cmd::Enhance + 2, .text = "ids_menu_amsr", .state = grey_or_colour, .undo_key = "ids_amsr",
     .run = plain<ipex_amsr>},

    {.command = Cmd::Deinterlace, .text = "ids_menu_deinterlace", .state = grey_or_colour,
     .undo_key = "ids_deinterlace", .run = plain<ipex_deinterlace>},
    {.command = Cmd::Decolorize, .text = "ids_menu_decolorize", .state = bits_24, .undo_key = "ids_decolor",
     .run = plain<ipex_decolorize>},
};
// clang-format on

void run_tool(const Context& c) {
  const Tool& tool = find_tool(kTools, c.id);
  if (bits_of(c) != 24 && !is_grey8_dib(c.view->image())) {
    ui::ask(c.view, lintavo_string("ids_unsupport_format"), ui::Ask::Information);
  } else if (tool.dialog) {
    run_tool_dialog(*c.view, tool);
  } else {
    (void)run_image_command(*c.view, lintavo_string(tool.undo_key),
                            [run = tool.run](PackedDib& image) { return run(image, {}); });
  }
}

constexpr Command kCommands[] = {
    {.id = Cmd::Filter,
     .where = Image,
     .text = "ids_menu_filter",
     .keys = "Shift+I",
     .state = grey_or_colour,
     .run = [](const Context& c) { run_filter_sheet(*c.view); }},
};

}  // namespace

const Module& filters_module() {
  static const std::vector<Command> commands = with_tools(kTools, run_tool, kCommands);
  static const Module module{.commands = commands};
  return module;
}
