// The preferences sheet: pages of all folders, in the order of the running mode.
#pragma once
#include <QString>
#include <span>

#include "app/base/setting.h"
#include "app/base/shell.h"

class QWidget;

inline constexpr Setting<bool> kOpencl{"Settings", "Opencl"};
inline constexpr Setting<QString> kOpenclDevice{"Settings", "OpenclDev"};  // holds from the next start on

// first: title key of the page that shows first, or null.
void run_preferences(QWidget* parent, std::span<const Module* const> modules, const char* first = nullptr);
std::span<const PageRow> misc_pages();
QString about_text();
