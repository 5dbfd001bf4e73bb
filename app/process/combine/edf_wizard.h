// Asks how to fuse a focus stack. The settings keep the answers.
#pragma once
#include <optional>

#include "app/process/combine/image_sources.h"
#include "imaging/edf/edf.h"

// The source of the images. With OpenWindows and Live, the wizard's first page asks for them.
enum class EdfOrigin { Given, OpenWindows, Live };

// Shows the wizard. Returns nothing unless the user ends it with Finish. The first page stores the images that it
// collects in `images`. With Live, the new frames are added to those that `images` already has.
std::optional<EdfCommand> ask_edf_command(EdfOrigin, ImageList& images);
