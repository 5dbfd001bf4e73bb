// The commands for measurement layers, and LayersPart, which shows the layers in an image window.
#pragma once
#include "app/base/shell.h"

const Module& measure_module();
