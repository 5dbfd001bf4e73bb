// Counting objects: the six tools, splitting and the result list.
#pragma once
#include "app/base/shell.h"

const Module& count_module();
