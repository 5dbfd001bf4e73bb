// One developer's log for all binaries of the process: lines on stderr, off unless asked for.
// PLATFORM_LOG=1..9 sets the level from outside. Never log a password, a key or a URL's user part.
#pragma once
#include <string_view>

namespace platform {

int log_level();                                  // 0: nothing
void set_log_level(int level);                    // for tests
void log_line(int level, std::string_view line);  // "zentrix: ..."; written when level <= log_level()

}  // namespace platform
