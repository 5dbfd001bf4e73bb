// Asks how to fuse a focus stack. The settings keep the answers.
#pragma once
#include <optional>

#include "app/process/combine/image_sources.h"
#include "imaging/edf/edf.h"

// The source of the images. With OpenWindows and Live, the wizard's first page asks for them.
enum class EdfOrigin { Given, OpenWindows, Live };

// Shows the wizard. Returns nothing unless the user ends it with Finish. `images` gets the images that the first page
// collects; live frames from an earlier try stay in it.
std::optional<EdfCommand> ask_edf_command(EdfOrigin, ImageList& images);
