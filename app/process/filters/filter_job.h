// One run of a filter on the whole picture of a window.
#pragma once
#include <QString>
#include <functional>

#include "app/imagewin/scope_view.h"

// Works on another thread, so it holds all that it needs as values. Above 0: done; 0: nothing to do; below: the
// ToolStatus of a failure.
using Filter = std::function<int(PackedDib&)>;

enum class Filtered { Recorded, Unchanged, Stopped };  // Stopped: cancelled, or failed and told

// Records the result under this name. A long run shows a progress dialog over `parent`, with Cancel.
Filtered run_filter(CScopeView&, QWidget* parent, const QString& undo_name, const Filter&);
