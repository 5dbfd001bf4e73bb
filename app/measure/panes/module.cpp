#include "app/measure/panes/module.h"

#include "app/base/app_state.h"
#include "app/base/units.h"
#include "app/imagewin/scope_view.h"
#include "app/measure/layers_part.h"
#include "app/measure/panes/calibration_part.h"
#include "app/measure/panes/layer_dialogs.h"
#include "app/measure/panes/layer_pane.h"
#include "app/measure/panes/list_pane.h"
#include "app/measure/panes/magn_dlg.h"
#include "app/measure/panes/options_sheet.h"
#include "app/measure/panes/property_pane.h"
#include "lintavo/lintavo.h"

namespace {

using namespace measure;

constexpr uint8_t kPictures = Image | Live | Playback;

CLayerSet* layers(const Context& c) {
  auto* const part = c.view ? c.view->part<LayersPart>() : nullptr;
  return part ? &part->set() : nullptr;
}
State layered(const Context& c) {
  return when(layers(c));
}
State any_layer(const Context& c) {
  return when(layers(c) && !layers(c)->layers().empty());
}
State current_layer(const Context& c) {
  return when(layers(c) && layers(c)->current());
}
// Runs a dialog about the layers of the active window.
template <void (*dialog)(CLayerSet&, QWidget*)>
void run(const Context& c) {
  dialog(*layers(c), c.view);
}
template <OptionsPage page>
void options(const Context&) {
  open_measurement_options(page, shell().window());
}

const UnitRecord& unit(const Context& c) {
  return units().table()[static_cast<size_t>(c.index)];
}

QString unit_text(const Context& c) {
  return unit(c).used ? format_text("%s (%s)", unit(c).name, unit_symbol(unit(c))) : QString();
}

State can_calibrate(const Context& c) {
  const auto* const part = c.view ? c.view->part<CalibrationPart>() : nullptr;
  return when(part && !part->dialog() && !c.view->picture_size().isEmpty());
}
void calibrate(const Context& c) {
  double coarse = c.view->info().coarseness();
  if (const ViewSource* const source = c.view->source()) {
    const auto factor = source->can_calibrate();
    if (!factor) return;
    coarse *= *factor;
  }
  c.view->part<CalibrationPart>()->OnCalibrate(coarse);
}

// clang-format off
constexpr Command kCommands[] = {
    {.id = Cmd::NewLayer, .where = Image, .text = "ids_menu_new_layer", .keys = "Ctrl+N", .icon = "add",
     .state = layered, .run = run<new_layer_dialog>},
    {.id = Cmd::RemoveLayer, .where = Image, .text = "ids_menu_remove_layer", .state = any_layer,
     .run = run<choose_layer_to_remove>},
    {.id = Cmd::CurrentLayer, .where = Image, .text = "ids_menu_current_layer", .state = any_layer,
     .run = run<choose_current_layer>},
    {.id = Cmd::ShowHideLayers, .where = Image, .text = "ids_menu_show_hide_layers", .state = any_layer,
     .run = run<manage_layers>},
    {.id = Cmd::RenameLayer, .where = Image, .text = "ids_menu_rename_layer", .state = current_layer,
     .run = [](const Context& c) { RenameLayer(*layers(c), layers(c)->currentIndex(), c.view); }},

    {.id = Cmd::MeasurementOptions, .text = "ids_menu_measurement_options", .keys = "Shift+M",
     .run = options<kGeneralPage>},
    {.id = Cmd::AngleUnit, .text = "ids_menu_angle_unit", .run = options<kAngleUnitPage>},
    {.id = Cmd::FirstUnit, .count = kUnitSlots,
     .text = unit_text,
     .state = [](const Context& c) { return !unit(c).used ? State::Disabled : c.index == units().slot() ? State::Checked : State::Enabled; },
     .run = [](const Context& c) { units().choose(c.index); }},
    {.id = Cmd::CustomizeUnits, .text = "ids_menu_customize_units", .run = options<kLengthUnitPage>},
    {.id = Cmd::Calibrate, .where = kPictures, .text = "ids_menu_calibrate", .icon = "calibrate",
     .state = can_calibrate, .run = calibrate},
    {.id = Cmd::Magnification, .text = "ids_menu_magnification", .keys = "Ctrl+M",
     .run = [](const Context&) { edit_magnifications(shell().window()); }},
};
// clang-format on

// Makes a pane, except in astronomy mode, which has neither layers nor units.
template <class Pane>
QWidget* make() {
  return g_astro_mode ? nullptr : new Pane;
}
// The docks own the panes.
constexpr DockRow kDocks[] = {{Dock::MeasurementList, "ids_layer_sheet", make<CMeasurementPane>},
                              {Dock::Layers, "ids_layer_layer", make<CLayerPane>},
                              {Dock::Properties, "ids_layer_measurement", make<CPropertyPane>}};
constexpr PageRow kPages[] = {{4, -1, "ids_preferences_cursor", make_cursor_page}};

std::vector<std::unique_ptr<ViewPart>> make_parts(ViewHost& host, Where kind) {
  std::vector<std::unique_ptr<ViewPart>> parts;
  if (!g_astro_mode) parts.push_back(std::make_unique<CalibrationPart>(host, kind));
  return parts;
}

}  // namespace

const Module& measure_panes_module() {
  static const Module module{.commands = kCommands, .pages = kPages, .docks = kDocks, .parts = make_parts};
  return module;
}
