// The preferences for captured files and recordings, and saving in batches.
#pragma once
#include "app/base/shell.h"

const Module& capture_pages_module();
