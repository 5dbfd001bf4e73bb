// Paths of the suite's files, and file names that are safe to use.
#pragma once
#include <string>
#include <string_view>

namespace platform {

// Call this once at start-up, before get_user_data_path.
void set_data_names(std::string company, std::string application);
// Returns $XDG_DATA_HOME/<company>/<application>/<executable name><extension>, and makes the folder. Returns an empty
// text if the folder can't be made.
std::string get_user_data_path(std::string_view extension);
std::string executable_path();
// Returns the path of the file that has the executable's name and this extension, such as ".exml". The file may lie in
// the parent of the executable's folder. If it isn't there, the path leads to the executable's own folder, whether the
// file exists there or not.
std::string find_exe_side_file(std::string_view extension);
// Returns the text in a form that is safe as one part of a path: without separators and control characters, not "." or
// "..", and not longer than file systems allow. Use this for texts from the user, the network or a file. An empty text
// stays empty.
std::string safe_file_name(std::string_view);
// Does the same as safe_file_name, for names that Windows and memory sticks must accept, too.
std::string portable_file_name(std::string_view);

}  // namespace platform
