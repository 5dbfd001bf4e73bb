// The program's icons: line drawings in the colour of the desktop's text, so they follow light and dark themes.
#pragma once
#include <QIcon>

namespace ui {
QIcon icon(const char* name);  // a null icon for an unknown name
}
