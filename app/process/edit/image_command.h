// What the rows of image commands share, whichever folder they stand in.
#pragma once
#include <QString>
#include <functional>

#include "app/base/shell.h"
#include "app/imagewin/image_edit.h"
#include "imaging/bitmap/tool_status.h"

// Of a command for every image that may be edited. With a condition: only when that holds too.
State image_command_state(const Context&, bool condition = true);

// Changes the picture under the wait cursor and records it under this name. What the change returned; at 0 and below
// nothing has happened.
int apply_change(ImageEdit&, const QString& undo_name, const std::function<int(PackedDib&)>& change);

// Tells the user of a tool that failed.
void report_filter_status(QWidget* parent, ToolStatus status);

// A whole command without a dialog.
int run_image_command(CScopeView&, const QString& undo_name, const std::function<int(PackedDib&)>& change);
