// The camera pane and its page of the preferences.
#pragma once
#include "app/base/shell.h"

const Module& panel_module();
