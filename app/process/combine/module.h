// The commands that make one image of many: stitching, HDR, focus stacking, and stacking the frames of a video.
#pragma once
#include "app/base/shell.h"

const Module& combine_module();
