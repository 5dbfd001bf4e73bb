// What the image windows give to the application.
#pragma once
#include "app/base/shell.h"

const Module& imagewin_module();
