// The commands that change the tones and colours of an image.
#pragma once
#include "app/base/shell.h"

const Module& adjust_module();
