// Small files of the user beside each other in the data folder.
#pragma once
#include <cstdint>
#include <functional>
#include <span>
#include <string>
#include <string_view>

// name: an extension (".unit") for a file that is named after the program, else the whole name. Empty: no data folder.
std::string user_file_path(std::string_view name);

// False: it could not be written, and the user has been told why. A file that this session could not read is never
// replaced.
bool write_user_file(std::string_view name, std::span<const uint8_t> data);

// Gives the file's bytes to `take`, when there is a file. One that `take` refuses is damaged: it is set aside, since
// the next save would overwrite it, and one message says so, with both paths.
void read_user_file(std::string_view name, uint64_t limit, const std::function<bool(std::span<const uint8_t>)>& take,
                    const char* message_key = "ids_userfile_damaged");
