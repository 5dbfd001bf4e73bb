// The font dialog, for fonts in their stored form.
#pragma once
#include <optional>

#include "app/measure/records.h"

class QWidget;

namespace measure {

// Asks the user for a font. Returns nothing if the user has cancelled or the parent is gone.
std::optional<LogFont> ask_font(QWidget* parent, const LogFont& before);

}  // namespace measure
