// What the image windows add to the program: commands, preference pages, a dock pane and parts of the view.
#pragma once
#include "app/base/shell.h"

const Module& imagewin_module();
