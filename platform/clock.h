// A clock that never goes back.
#pragma once
#include <cstdint>

namespace platform {

uint64_t tick_ms();
uint64_t tick_us();
void pause_ms(uint32_t milliseconds);

}  // namespace platform
