#include "app/base/app_state.h"

QString g_company_name = "Halvoria", g_app_name = "Ortelan";
bool g_astro_mode = false;
QString g_camerasidebar_value;
bool g_opencl_enabled = false;
bool g_full_screen = false;

CScopeApp& app() {
  static CScopeApp state;
  return state;
}
