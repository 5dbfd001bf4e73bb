// The commands on tones and colours.
#pragma once
#include "app/base/shell.h"

const Module& adjust_module();
