// Where the suite's files are.
#pragma once
#include <string>
#include <string_view>

namespace platform {

void set_data_names(std::string company, std::string application);  // once at start-up, before the next call
// $XDG_DATA_HOME/<company>/<application>/<executable name><extension>, folder made; empty when it can't be made.
std::string get_user_data_path(std::string_view extension);
std::string executable_path();
// The parent of the folder with the executable first, then that folder: the first place where the file exists; else empty.
std::string find_exe_side_file(std::string_view file_name);
// One part of a path from a text of the user, the network or a file: no separators or control characters, no "." or
// "..", not longer than a file system takes. Empty stays empty.
std::string safe_file_name(std::string_view);

}  // namespace platform
