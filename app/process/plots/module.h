// The commands that only look at an image: histogram and line profile.
#pragma once
#include "app/base/shell.h"

const Module& plots_module();
