// The list of all modules. Each module comes after those that it uses: modules start in this order and stop in the
// reverse order.
#pragma once
#include <span>

struct Module;
std::span<const Module* const> all_modules();
