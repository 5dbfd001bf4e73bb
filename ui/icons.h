// The program's icons: line drawings in the colour of the desktop's text, so they follow light and dark themes.
#pragma once
#include <QIcon>

namespace ui {
QIcon icon(const char* name);  // returns a null icon if there is none with this name
}
