// The commands and parts of the measurement layers.
#pragma once
#include "app/base/shell.h"

const Module& measure_module();
