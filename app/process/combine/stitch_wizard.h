// Asks how a panorama is to be made. The settings keep the answers.
#pragma once
#include <optional>

#include "imaging/tools/stitch.h"
#include "ui/page_sheet.h"

// source: a page that comes first and asks for the images; the wizard owns it. Nothing without Finish.
std::optional<StitchOptions> ask_stitch_options(ui::SheetPage* source = nullptr);
