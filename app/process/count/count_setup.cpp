#include "app/process/count/count_setup.h"

#include <algorithm>

#include "app/base/app_state.h"
#include "app/base/units.h"
#include "app/imagewin/scope_view.h"

namespace {

constexpr char kSection[] = "CountOptions";

template <class Choice>
Choice read_choice(const char* name, Choice otherwise) {
  return Choice{read_setting(kSection, name, static_cast<int>(otherwise), 0, 2)};
}

void take_limits(const CountLimits& limits, double& min, double& max) {
  if (!limits.filter) return;
  min = std::min(limits.min, limits.max);
  max = std::max(limits.min, limits.max);
}

double unit_factor() {
  return g_unit_table[static_cast<size_t>(g_current_unit)].factor;
}

}  // namespace

CountOptions CountSetup::options() const {
  CountOptions o{
      .draw_style = draw_style, .with_holes = with_holes, .shape_fit = shape_fit, .draw_color = outline_color};
  take_limits(display.area, o.area_min, o.area_max);
  take_limits(display.perimeter, o.perimeter_min, o.perimeter_max);
  return o;
}

ColorRef read_colour_setting(const char* section, const char* name, ColorRef otherwise) {
  return static_cast<ColorRef>(read_setting(section, name, static_cast<int>(otherwise), 0, 0xFFFFFF));
}

CountSetup load_count_setup() {
  CountSetup s;
  s.draw_style = read_choice("os", s.draw_style);
  s.with_holes = read_flag(kSection, "withholes", false);
  s.shape_fit = read_choice("shape", s.shape_fit);
  s.outline_color = read_colour_setting(kSection, "ocolor", s.outline_color);
  s.display.label_color = read_colour_setting(kSection, "color", s.display.label_color);
  s.display.label_mode = read_choice("label", s.display.label_mode);
  s.display.label_type = read_choice("labeltype", s.display.label_type);
  s.display.area.filter = read_flag(kSection, "area", false);
  s.display.perimeter.filter = read_flag(kSection, "perimeter", false);
  return s;
}

void save_count_setup(const CountSetup& s) {
  const platform::SettingsBatch batch;
  const auto put = [](const char* name, auto value) { write_setting(kSection, name, static_cast<int>(value)); };
  put("os", s.draw_style);
  put("withholes", s.with_holes);
  put("shape", s.shape_fit);
  put("ocolor", s.outline_color);
  put("color", s.display.label_color);
  put("label", s.display.label_mode);
  put("labeltype", s.display.label_type);
  put("area", s.display.area.filter);
  put("perimeter", s.display.perimeter.filter);
}

double count_calibration(const CScopeView& view) {
  return view.calibration() > 0 ? view.calibration() : std::max(view.image().resolution().x, 0);
}

bool counts_in_units(double calibration) {
  return calibration > 0 && unit_factor() > 0;
}

double count_scale(double calibration) {
  return counts_in_units(calibration) ? unit_factor() / calibration : 1;
}
