// The commands for overlays of the live picture, and for the source's own dialogs.
#pragma once
#include <span>

#include "app/base/shell.h"

std::span<const Command> overlay_commands();
