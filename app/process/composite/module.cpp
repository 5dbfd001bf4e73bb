#include "app/process/composite/module.h"

#include "app/process/composite/composite_dialog.h"
#include "app/process/composite/dye_list_dialog.h"
#include "app/process/edit/live_preview.h"
#include "ui/modal.h"

namespace {

QPointer<CDialogColorComposite> g_composite_dialog;  // null if there is no dialog; the main frame owns the dialog

bool composite_open() {
  return g_composite_dialog && g_composite_dialog->isVisible();
}

State composite_state(const Context& c) {
  return when(c.view && !composite_open() && is_composite_source(*c.view));
}

void OnColorComposite(const Context& c) {
  g_composite_dialog = new CDialogColorComposite(shell().window(), *c.view);
  place_beside_picture(*g_composite_dialog, *c.view);
  g_composite_dialog->show();
}

State dye_list_state(const Context&) {
  return when(!composite_open() && dye_file_exists());
}

void OnEditDyeList(const Context&) {
  ui::Modal<CDialogDyeList>(shell().window()).run();
}

constexpr Command kCommands[] = {
    {.id = Cmd::ColorComposite,
     .where = Image,
     .text = "ids_menu_color_composite",
     .state = composite_state,
     .run = OnColorComposite},
    {.id = Cmd::EditDyeList, .text = "ids_menu_edit_dye_list", .state = dye_list_state, .run = OnEditDyeList},
};

}  // namespace

const Module& composite_module() {
  static const Module module{.commands = kCommands};
  return module;
}
