// The commands and the dock of the thumbnail browser, the gallery and the mosaic page.
#pragma once
#include "app/base/shell.h"

const Module& browser_module();
