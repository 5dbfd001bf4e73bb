// The clipboard for whole pictures. Shapes of a layer are the measurement's own.
#pragma once

#include "app/base/shell.h"

class CScopeView;

// The selected rectangle, or the whole picture, with all that is drawn over it; false: there was none, or no memory.
bool copy_image(CScopeView&);
State can_paste_image();  // Pass: something else stands there
void paste_image();       // into a new window: never over an open image
