#include "app/capture/pages/module.h"

#include "app/capture/pages/batch_save.h"
#include "app/capture/pages/quick_save_page.h"
#include "app/imagewin/scope_view.h"

namespace {

std::vector<CScopeView*> images() {
  std::vector<CScopeView*> found = shell().views();
  std::erase_if(found, [](const CScopeView* view) { return view->kind() != Image; });
  return found;
}

constexpr Command kCommands[] = {
    {.id = Cmd::BatchSave,
     .text = "ids_menu_batch_save",
     .icon = "save-all",
     .state = [](const Context&) { return images().empty() ? State::Disabled : State::Enabled; },
     .run = [](const Context&) { BatchSave(images()); }},
};
constexpr PageRow kPages[] = {
    {0, -1, "ids_preferences_quicksave", []() -> ui::SheetPage* { return new CQuickSavePage; }}};

}  // namespace

const Module& capture_pages_module() {
  static const Module module{.commands = kCommands, .pages = kPages};
  return module;
}
