// Everything that the folders under app/ give to the application, lowest floor first.
#pragma once
#include <span>

struct Module;
std::span<const Module* const> all_modules();
