#include "app/modules.h"

#include "app/capture/aids/module.h"
#include "app/capture/module.h"
#include "app/capture/pages/module.h"
#include "app/capture/panel/module.h"
#include "app/imagewin/browser/module.h"
#include "app/imagewin/module.h"
#include "app/main_frame.h"
#include "app/measure/module.h"
#include "app/measure/panes/module.h"
#include "app/process/adjust/module.h"
#include "app/process/combine/edf_commands.h"
#include "app/process/combine/module.h"
#include "app/process/composite/module.h"
#include "app/process/count/module.h"
#include "app/process/filters/module.h"
#include "app/process/geometry/module.h"
#include "app/process/plots/module.h"

std::span<const Module* const> all_modules() {
  static const Module* const modules[] = {
      &imagewin_module(), &browser_module(),   &measure_module(),       &measure_panes_module(),
      &capture_module(),  &panel_module(),     &capture_pages_module(), &capture_aids_module(),
      &combine_module(),  &geometry_module(),  &plots_module(),         &adjust_module(),
      &count_module(),    &composite_module(), &filters_module(),       &frame_module(),
  };
  return modules;
}
