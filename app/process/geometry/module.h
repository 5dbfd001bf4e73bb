// The commands that turn, flip, crop or resize.
#pragma once
#include "app/base/shell.h"

const Module& geometry_module();
