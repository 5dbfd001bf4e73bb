// The commands that count objects: six tools, splitting, and the list of results.
#pragma once
#include "app/base/shell.h"

const Module& count_module();
