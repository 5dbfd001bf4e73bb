// Image commands with a dialog for tone and colour, and the dialogs that later folders use too.
#pragma once
#include "app/base/shell.h"

const Module& adjust_module();
