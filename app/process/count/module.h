// The commands that count objects in six ways, split an object into several, and show the list of results.
#pragma once
#include "app/base/shell.h"

const Module& count_module();
