#include "app/modules.h"

#include "app/imagewin/module.h"
#include "app/main_frame.h"

std::span<const Module* const> all_modules() {
  static const Module* const modules[] = {
      &imagewin_module(),
      &frame_module(),
  };
  return modules;
}
