// Small files of the user beside each other in the data folder.
#pragma once
#include <cstdint>
#include <functional>
#include <span>
#include <string_view>
#include <vector>

// false: the user was told that it could not be written.
bool write_user_file(std::string_view extension, std::span<const uint8_t> data);
// Gives the file's bytes to `take`, when there is a file. One that `take` refuses is damaged: it is renamed to
// <name>.damaged, since the next save would overwrite it, and one message says so.
void read_user_file(std::string_view extension, uint64_t limit,
                    const std::function<bool(std::span<const uint8_t>)>& take);
