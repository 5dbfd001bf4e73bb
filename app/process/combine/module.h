// What stitching, HDR and the stacking of a video give to the application.
#pragma once
#include "app/base/shell.h"

const Module& combine_module();
