// The font dialog, for a font as records have it.
#pragma once
#include <optional>

#include "app/measure/records.h"

class QWidget;

namespace measure {

std::optional<LogFont> ask_font(QWidget* parent, const LogFont& before);  // nothing: cancelled, or the parent is gone

}  // namespace measure
