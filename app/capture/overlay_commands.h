// The commands for overlays and the watermark of the live picture, and for the dialogs that set a video device's
// controls and picture size.
#pragma once
#include <span>

#include "app/base/shell.h"

std::span<const Command> overlay_commands();
