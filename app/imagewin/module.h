// The commands, pages, dock and view parts of the image windows.
#pragma once
#include "app/base/shell.h"

const Module& imagewin_module();
