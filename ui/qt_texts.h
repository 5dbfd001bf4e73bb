// The texts of Qt's own dialogs, menus and buttons.
#pragma once

namespace ui {

// From now on Qt takes each of its texts from the key "ids_qt_..." that has the same English one.
void translate_qt_texts();

}  // namespace ui
