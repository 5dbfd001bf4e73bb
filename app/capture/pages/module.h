// The pages of the preferences for captured files and recordings, and the command that saves all unsaved images.
#pragma once
#include "app/base/shell.h"

const Module& capture_pages_module();
