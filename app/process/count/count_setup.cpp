#include "app/process/count/count_setup.h"

#include <algorithm>

#include "app/base/units.h"

namespace {

constexpr Setting<CountDraw> kDrawStyle{"CountOptions", "os", CountDraw::Filled, CountDraw::None};
constexpr Setting<bool> kWithHoles{"CountOptions", "withholes"};
constexpr Setting<CountFit> kShapeFit{"CountOptions", "shape", CountFit::Contour, CountFit::Ellipse};
constexpr Setting<int> kOutlineColour = colour_setting("CountOptions", "ocolor", kCountObjectColour);
constexpr Setting<int> kLabelColour = colour_setting("CountOptions", "color", kCountObjectColour);
constexpr Setting<CountLabelMode> kLabelMode{"CountOptions", "label", CountLabelMode::Inverted, CountLabelMode::None};
constexpr Setting<CountLabelType> kLabelType{"CountOptions", "labeltype", CountLabelType::Number,
                                             CountLabelType::Perimeter};
constexpr Setting<bool> kFilterArea{"CountOptions", "area"}, kFilterPerimeter{"CountOptions", "perimeter"};

void take_limits(const CountLimits& limits, double& min, double& max) {
  if (!limits.filter) return;
  min = std::min(limits.min, limits.max);
  max = std::max(limits.min, limits.max);
}

double unit_factor() {
  return units().current().factor;
}

}  // namespace

CountOptions CountSetup::options() const {
  CountOptions o{
      .draw_style = draw_style, .with_holes = with_holes, .shape_fit = shape_fit, .draw_color = outline_color};
  take_limits(display.area, o.area_min, o.area_max);
  take_limits(display.perimeter, o.perimeter_min, o.perimeter_max);
  return o;
}

CountSetup load_count_setup() {
  CountSetup s;
  s.draw_style = kDrawStyle.read();
  s.with_holes = kWithHoles.read();
  s.shape_fit = kShapeFit.read();
  s.outline_color = static_cast<ColorRef>(kOutlineColour.read());
  s.display.label_color = static_cast<ColorRef>(kLabelColour.read());
  s.display.label_mode = kLabelMode.read();
  s.display.label_type = kLabelType.read();
  s.display.area.filter = kFilterArea.read();
  s.display.perimeter.filter = kFilterPerimeter.read();
  return s;
}

void save_count_setup(const CountSetup& s) {
  const platform::SettingsBatch batch;
  kDrawStyle.write(s.draw_style);
  kWithHoles.write(s.with_holes);
  kShapeFit.write(s.shape_fit);
  kOutlineColour.write(static_cast<int>(s.outline_color));
  kLabelColour.write(static_cast<int>(s.display.label_color));
  kLabelMode.write(s.display.label_mode);
  kLabelType.write(s.display.label_type);
  kFilterArea.write(s.display.area.filter);
  kFilterPerimeter.write(s.display.perimeter.filter);
}

bool counts_in_units(double calibration) {
  return calibration > 0 && unit_factor() > 0;
}

double count_scale(double calibration) {
  return counts_in_units(calibration) ? unit_factor() / calibration : 1;
}
