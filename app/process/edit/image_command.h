// Helpers of image commands, whichever folder they stand in.
#pragma once
#include <QString>

#include "app/base/shell.h"
#include "app/imagewin/image_edit.h"
#include "platform/change.h"

// The state of a command for every image that may be edited. With a condition: only when that holds too.
State image_command_state(const Context&, bool condition = true);

// Tells the user when there was no memory, or the work has failed.
void tell_failure(QWidget* parent, Result);

// Changes the picture and records it under this name; a failure is told. The change works on another thread, so it
// holds all that it needs as values. A long one shows a progress dialog over `parent`, with Cancel. Unless this is
// Done, the picture is as before.
Result apply_change(ImageEdit&, QWidget* parent, const QString& undo_name, const Change&);

// A whole command without a dialog. `parent`: else the view.
Result run_image_command(CScopeView&, const QString& undo_name, const Change&, QWidget* parent = nullptr);
