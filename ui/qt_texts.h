// The texts of Qt's own dialogs, menus and buttons.
#pragma once

namespace ui {

// After this call, Qt's texts can be translated like the program's own: each comes from the key "ids_qt_..." that has
// the same English text.
void translate_qt_texts();

}  // namespace ui
