// The dialogs of the OpenCV tools that have sliders: one class, and a table row for each.
#pragma once
#include "app/base/commands.h"

class CScopeView;

// The whole command; the image is one that the tool takes.
void run_tool_dialog(CScopeView&, Cmd command);
