// Asks how to make a panorama. The settings keep the answers.
#pragma once
#include <optional>

#include "imaging/tools/stitch.h"
#include "ui/page_sheet.h"

// Shows the wizard. Returns nothing unless the user ends it with Finish. `source` is an additional first page that asks
// for the images; the wizard owns it.
std::optional<StitchOptions> ask_stitch_options(ui::SheetPage* source = nullptr);
