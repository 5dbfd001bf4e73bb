// Copies and pastes pictures. app/measure/clipboard.cpp does the same for the shapes of a layer.
#pragma once

#include "app/base/shell.h"

class CScopeView;

// Copies the selected rectangle, or the whole picture, with everything that is drawn over it. Returns false if nothing
// was copied.
bool copy_image(CScopeView&);
// Returns State::Pass if the clipboard holds no image. Then the command Paste is left to app/measure, which can paste
// shapes.
State can_paste_image();
void paste_image();  // opens the image in a new window, and never changes an open image
