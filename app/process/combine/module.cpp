#include "app/process/combine/module.h"

#include "app/process/combine/edf_commands.h"
#include "app/process/combine/hdr_commands.h"
#include "app/process/combine/image_sources.h"
#include "app/process/combine/stitch_commands.h"
#include "app/process/combine/video_stacking.h"

namespace {

// clang-format off
constexpr Command kCommands[] = {
    {.id = Cmd::Stitch, .where = Live | Playback, .text = "ids_menu_stitch", .keys = "Shift+T", .state = can_snap,
     .run = stitch_live_frames},
    {.id = Cmd::Stitch, .where = Browser, .text = "ids_menu_stitch", .keys = "Shift+T", .state = has_two_files,
     .run = stitch_browser_files},
    {.id = Cmd::Stitch, .where = Gallery, .text = "ids_menu_stitch", .keys = "Shift+T",
     .state = has_two_images<gallery_images>, .run = stitch_gallery_images},
    {.id = Cmd::Stitch, .text = "ids_menu_stitch", .keys = "Shift+T",
     .state = has_two_images<open_images>, .run = stitch_open_images},
    {.id = Cmd::Edf, .where = Live | Playback, .text = "ids_menu_edf", .keys = "Shift+F", .state = can_snap,
     .run = fuse_live_frames},
    {.id = Cmd::Edf, .where = Browser, .text = "ids_menu_edf", .keys = "Shift+F", .state = has_two_files,
     .run = fuse_browser_files},
    {.id = Cmd::Edf, .where = Gallery, .text = "ids_menu_edf", .keys = "Shift+F",
     .state = has_two_images<of_24_bits<gallery_images>>, .run = fuse_gallery_images},
    {.id = Cmd::Edf, .text = "ids_menu_edf", .keys = "Shift+F",
     .state = has_two_images<of_24_bits<open_images>>, .run = fuse_open_images},
    {.id = Cmd::Hdr, .where = Browser, .text = "ids_menu_hdr", .state = has_two_files, .run = fuse_browser_exposures},
    {.id = Cmd::Hdr, .text = "ids_menu_hdr", .state = has_two_images<open_images>,
     .run = fuse_open_exposures},
    {.id = Cmd::ImageStacking, .text = "ids_menu_image_stacking",
     .state = [](const Context&) { return when(!g_full_screen); }, .run = OnImageStacking},
};
// clang-format on

}  // namespace

const Module& combine_module() {
  static const Module module{.commands = kCommands};
  return module;
}
