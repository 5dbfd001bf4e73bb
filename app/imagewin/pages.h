// Pages of the preferences: file formats, printing, ruler, metadata.
#pragma once
#include <span>

#include "app/base/shell.h"

std::span<const PageRow> imagewin_pages();
