// "Image Stacking...": the mean of the frames of a video file, each laid over the first one, has little noise.
#pragma once
#include "app/base/shell.h"

void OnImageStacking(const Context&);
