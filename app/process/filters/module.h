// The filter sheet, and the commands that denoise, sharpen and enhance with OpenCV.
#pragma once
#include "app/base/shell.h"

const Module& filters_module();
