// Asks how a focus stack is to be fused. The settings keep the answers.
#pragma once
#include <optional>

#include "app/process/edf/edf.h"
#include "app/process/jobs/image_sources.h"

// Where the images come from. For the last two the wizard's first page asks for them.
enum class EdfOrigin { Given, OpenWindows, Live };

// images: gets what that page collects; captured frames that are there already stay. Nothing without Finish.
std::optional<EdfCommand> ask_edf_command(EdfOrigin, ImageList& images);
