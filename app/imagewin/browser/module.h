// What the thumbnail browser, the gallery and the mosaic page give to the application.
#pragma once
#include "app/base/shell.h"

const Module& browser_module();
