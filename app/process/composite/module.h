// The colour composite of fluorescence channels, and its dye list.
#pragma once
#include "app/base/shell.h"

const Module& composite_module();
