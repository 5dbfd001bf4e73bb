// The preferences sheet: pages of all folders, in the order of the running mode.
#pragma once
#include <QString>
#include <span>

#include "app/base/setting.h"
#include "app/base/shell.h"

class QWidget;

inline constexpr Setting<bool> kOpencl{"Settings", "Opencl"};
inline constexpr Setting<QString> kOpenclDevice{"Settings", "OpenclDev"};  // takes effect at the next start

// Shows the sheet. `first` is the title key of the page that is open at first, or null for the top page.
void run_preferences(QWidget* parent, std::span<const Module* const> modules, const char* first = nullptr);
std::span<const PageRow> misc_pages();
QString about_text();
