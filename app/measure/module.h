// What the measurement layers give to the application.
#pragma once
#include "app/base/shell.h"

const Module& measure_module();
