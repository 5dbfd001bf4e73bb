#include "app/process/jobs/module.h"

#include "app/process/jobs/hdr_commands.h"
#include "app/process/jobs/image_sources.h"
#include "app/process/jobs/stitch_commands.h"
#include "app/process/jobs/video_stacking.h"

namespace {

// clang-format off
constexpr Command kCommands[] = {
    {.id = Cmd::Stitch, .where = Live | Playback, .text = "ids_menu_stitch", .keys = "Shift+T", .state = can_snap,
     .run = stitch_live_frames},
    {.id = Cmd::Stitch, .where = Browser, .text = "ids_menu_stitch", .keys = "Shift+T", .state = has_two_files,
     .run = stitch_browser_files},
    {.id = Cmd::Stitch, .where = Gallery, .text = "ids_menu_stitch", .keys = "Shift+T",
     .state = has_two_images<gallery_images, Depths::ColourOrTable>, .run = stitch_gallery_images},
    {.id = Cmd::Stitch, .text = "ids_menu_stitch", .keys = "Shift+T",
     .state = has_two_images<open_images, Depths::ColourOrTable>, .run = stitch_open_images},
    {.id = Cmd::Hdr, .where = Browser, .text = "ids_menu_hdr", .state = has_two_files, .run = fuse_browser_exposures},
    {.id = Cmd::Hdr, .text = "ids_menu_hdr", .state = has_two_images<open_images, Depths::ColourOrTable>,
     .run = fuse_open_exposures},
    {.id = Cmd::ImageStacking, .text = "ids_menu_image_stacking",
     .state = [](const Context&) { return when(!g_full_screen); }, .run = OnImageStacking},
};
// clang-format on

}  // namespace

const Module& jobs_module() {
  static const Module module{.commands = kCommands};
  return module;
}
