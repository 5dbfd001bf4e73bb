// The commands that only look at an image: histogram, line profile and surface plot.
#pragma once
#include "app/base/shell.h"

const Module& plots_module();
