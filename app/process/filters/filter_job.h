// One run of a filter on the whole picture of a window.
#pragma once
#include <QString>

#include "app/imagewin/scope_view.h"
#include "platform/change.h"

// Records the result under this name; a failure is told. The filter works on another thread, so it holds all that it
// needs as values. A long run shows a progress dialog over `parent`, with Cancel.
Result run_filter(CScopeView&, QWidget* parent, const QString& undo_name, const Change& filter);
