#include "app/process/plots/module.h"

#include "app/imagewin/scope_view.h"
#include "app/process/edit/live_preview.h"
#include "app/process/plots/his_dialog.h"
#include "app/process/plots/profile_dialog.h"
#include "app/process/plots/surface_dialog.h"
#include "ui/modal.h"

namespace {

QPointer<CProfileDlg> g_profile_dialog;  // null if there is no dialog; the main frame owns the dialog

State profile_state(const Context& c) {
  if (!c.view || c.view->picture_size().isEmpty()) return State::Disabled;
  return checked(g_profile_dialog && g_profile_dialog->isVisible());
}

void OnProfile(const Context& c) {
  if (!g_profile_dialog) {
    g_profile_dialog = new CProfileDlg(shell().window());
    place_beside_picture(*g_profile_dialog, *c.view);
  }
  g_profile_dialog->show_for(*c.view);
}

void OnHistogramCommand(const Context& c) {
  ui::Modal<CHisDlg> dialog(c.view, c.view->image());
  place_beside_picture(*dialog.get(), *c.view);
  dialog.run();
}

void OnSurfacePlot(const Context& c) {
  ui::Modal<CSurfaceDlg>(c.view, c.view->image()).run();
}

// clang-format off
constexpr Command kCommands[] = {
    {.id = Cmd::Histogram, .where = Image | Ser, .text = "ids_menu_histogram_dialog", .keys = "Shift+H", .icon = "histogram",
     .state = [](const Context& c) { return when(c.view && c.view->image()); }, .run = OnHistogramCommand},
    {.id = Cmd::SurfacePlot, .where = Image | Ser, .text = "ids_menu_surface_plot",
     .state = [](const Context& c) { return when(c.view && c.view->image()); }, .run = OnSurfacePlot},
    {.id = Cmd::Profile, .where = Image | Ser | Live | Playback, .text = "ids_menu_profile", .state = profile_state,
     .run = OnProfile},
};
// clang-format on

}  // namespace

const Module& plots_module() {
  static const Module module{.commands = kCommands};
  return module;
}
