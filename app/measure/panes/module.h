// The commands and docks for measurement panes, options and calibration.
#pragma once
#include "app/base/shell.h"

const Module& measure_panes_module();
