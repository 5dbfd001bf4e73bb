#include "app/capture/pages/module.h"

#include "app/capture/marker_txt_page.h"
#include "app/capture/pages/autoastro_page.h"
#include "app/capture/pages/batch_record_page.h"
#include "app/capture/pages/batch_save.h"
#include "app/capture/pages/quick_save_page.h"
#include "app/capture/pages/record_page.h"
#include "app/capture/pages/target_page.h"
#include "app/capture/pages/video_misc_page.h"

namespace {

constexpr Command kCommands[] = {
    {.id = Cmd::BatchSave,
     .text = "ids_menu_batch_save",
     .icon = "save-all",
     .state = [](const Context&) { return when(!unsaved_images().empty()); },
     .run = [](const Context&) { BatchSave(); }},
};

template <class Page>
ui::SheetPage* make() {
  return new Page;
}
// clang-format off
constexpr PageRow kPages[] = {
    {0, -1, "ids_preferences_quicksave", make<CQuickSavePage>},
    {-1, 0, "ids_preferences_record", make<CRecordPage>},
    {-1, 1, "ids_batchrecord", make<CBatchRecordDlg>},
    {-1, 2, "ids_autocapture", make<CAutoastroPage>},
    {-1, 4, "ids_target", make<CTargetPage>},
    {-1, 6, "ids_video", make<CMarkerTxtPage>},
    {5, -1, "ids_capture", make<CVideoMsicPage>},
};
// clang-format on

}  // namespace

const Module& capture_pages_module() {
  static const Module module{.commands = kCommands, .pages = kPages};
  return module;
}
