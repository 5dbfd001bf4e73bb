// Image commands without a dialog of their own: tone, turns, flips, crop, resolution.
#pragma once
#include "app/base/shell.h"

const Module& geometry_module();
