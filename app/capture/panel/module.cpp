#include "app/capture/panel/module.h"

#include "app/base/messages.h"
#include "app/capture/panel/camera_pane.h"
#include "app/capture/panel/sidebar_page.h"

namespace {

constexpr DockRow kDocks[] = {{Dock::Camera, "ids_camera", []() -> QWidget* { return new panel::CCameraPane; }}};
constexpr PageRow kPages[] = {
    {6, 7, "ids_preferences_sidebar", []() -> ui::SheetPage* { return new panel::CCameraSidebarPage; }}};

void notify(uint32_t number, uintptr_t, intptr_t) {
  auto* const pane = dynamic_cast<panel::CCameraPane*>(&camera_pane());
  if (pane && number == UM_TEMPERATURE_UNIT) pane->UpdateTemperatureUnit();
}

}  // namespace

const Module& panel_module() {
  static const Module module{.pages = kPages, .docks = kDocks, .notify = notify};
  return module;
}
