// "High Dynamic Range (HDR)..." makes one image from several exposures of a scene.
#pragma once
#include "app/base/shell.h"

void fuse_open_exposures(const Context&);
void fuse_browser_exposures(const Context&);
