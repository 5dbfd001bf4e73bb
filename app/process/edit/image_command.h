// What the rows of image commands share, whichever folder they stand in.
#pragma once
#include <QString>

#include "app/base/shell.h"
#include "app/imagewin/image_edit.h"

// Of a command for every image that may be edited. With a condition: only when that holds too.
State image_command_state(const Context&, bool condition = true);

// Of work that needs 24 bits or levels: asks before it converts a picture with a table of colours. false: the user said
// no.
bool may_convert(QWidget* parent, const PackedDib&);

// Tells the user when there was no memory, or the work has failed.
void tell_failure(QWidget* parent, Result);

// Changes the picture under the wait cursor and records it under this name. false: it is as before; a failure was told.
bool apply_change(ImageEdit&, const QString& undo_name, const Change&);

// A whole command without a dialog.
void run_image_command(CScopeView&, const QString& undo_name, const Change&);
