// Aids for a live picture: full screen, aiming marks, histogram pane, guide port, grey calibration.
#pragma once
#include "app/base/shell.h"

const Module& capture_aids_module();
