// What live windows give to the application.
#pragma once
#include "app/base/shell.h"

const Module& capture_module();
