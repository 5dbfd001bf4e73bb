// The preferences sheet. It has the pages of all modules, in the order that the running mode asks for.
#pragma once
#include <QString>
#include <span>

#include "app/base/setting.h"
#include "app/base/shell.h"

class QWidget;

inline constexpr Setting<bool> kOpencl{"Settings", "Opencl"};
inline constexpr Setting<QString> kOpenclDevice{"Settings", "OpenclDev"};  // takes effect at the next start

// Shows the preferences. `first` is the title key of the page that is shown at first; null shows the page at the top of
// the list.
void run_preferences(QWidget* parent, std::span<const Module* const> modules, const char* first = nullptr);
std::span<const PageRow> misc_pages();
QString about_text();
