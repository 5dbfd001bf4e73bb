// The commands and parts of live windows.
#pragma once
#include "app/base/shell.h"

const Module& capture_module();
