#include "app/capture/panel/module.h"

#include "app/capture/panel/camera_pane.h"
#include "app/capture/panel/sidebar_page.h"

namespace {

constexpr DockRow kDocks[] = {{Dock::Camera, "ids_camera", []() -> QWidget* { return new panel::CCameraPane; }}};
constexpr PageRow kPages[] = {
    {6, 7, "ids_preferences_sidebar", []() -> ui::SheetPage* { return new panel::CCameraSidebarPage; }}};

}  // namespace

const Module& panel_module() {
  static const Module module{.pages = kPages, .docks = kDocks};
  return module;
}
