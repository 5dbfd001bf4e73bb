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
constexpr int kFirstUnit = 31162;

State when(bool enabled) {
  return enabled ? State::Enabled : State::Disabled;
}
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
// A dialog about the layers of the active window.
template <void (*dialog)(CLayerSet&, QWidget*)>
void run(const Context& c) {
  dialog(*layers(c), c.view);
}
template <OptionsPage page>
void options(const Context&) {
  open_measurement_options(page, shell().window());
}

const UnitRecord& unit(const Context& c) {
  return g_unit_table[static_cast<size_t>(c.number - kFirstUnit)];
}

State can_calibrate(const Context& c) {
  const auto* const part = c.view ? c.view->part<CalibrationPart>() : nullptr;
  return when(part && !part->dialog() && !c.view->picture_size().isEmpty());
}
void calibrate(const Context& c) {
  for (const auto& part : c.view->parts()) {
    if (!part->can_calibrate()) return;
  }
  c.view->part<CalibrationPart>()->OnCalibrate();
}

// clang-format off
constexpr Command kCommands[] = {
    {30505, 30505, Image, "&New...\tCtrl+N", "add", layered, run<new_layer_dialog>},
    {31105, 31105, Image, "&Remove...", nullptr, any_layer, run<choose_layer_to_remove>},
    {31106, 31106, Image, "&Current...", nullptr, any_layer, run<choose_current_layer>},
    {31104, 31104, Image, "&Show/Hide...", nullptr, any_layer, run<manage_layers>},
    {30503, 30503, Image, "R&ename...", nullptr, current_layer,
     [](const Context& c) { RenameLayer(*layers(c), layers(c)->currentIndex(), c.view); }},

    {30862, 30862, kEverywhere, "&Measurement...\tShift+M", nullptr, nullptr, options<kGeneralPage>},
    {30232, 30232, kEverywhere, "&Angle Unit...", nullptr, nullptr, options<kAngleUnitPage>},
    {kFirstUnit, kFirstUnit + kUnitSlots - 1, kEverywhere, nullptr, nullptr,
     [](const Context& c) { return !unit(c).used ? State::Disabled : c.number - kFirstUnit == g_current_unit ? State::Checked : State::Enabled; },
     [](const Context& c) { set_current_unit(c.number - kFirstUnit); },
     [](const Context& c) { return unit(c).used ? format_text("%s (%s)", unit(c).name, unit_symbol(unit(c))) : QString(); }},
    {31175, 31175, kEverywhere, "&Customize...", nullptr, nullptr, options<kLengthUnitPage>},
    {31002, 31002, kPictures, "&Calibrate...", "calibrate", can_calibrate, calibrate},
    {30881, 30881, kEverywhere, "Magni&fication...\tCtrl+M", nullptr, nullptr,
     [](const Context&) { edit_magnifications(shell().window()); }},
};
// clang-format on

// In astronomy mode there are neither layers nor units.
template <class Pane>
QWidget* make() {
  return g_astro_mode ? nullptr : new Pane;
}
constexpr BoxRow kDocks[] = {{10, "ids_layer_sheet", make<CMeasurementPane>},
                             {11, "ids_layer_layer", make<CLayerPane>},
                             {12, "ids_layer_measurement", make<CPropertyPane>}};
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
