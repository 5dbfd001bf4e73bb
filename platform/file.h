// Whole files. Paths are UTF-8.
#pragma once
#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "platform/memory.h"

namespace platform {

// An errno in words for the user: the system's, unless the installed function gives others (empty: none).
std::string error_text(int code);
void set_error_texts(std::string (*text)(int code));

// Regular files only (never a pipe or device); nothing above the limit. error says why when nothing comes back.
std::optional<std::vector<uint8_t>> read_file(const std::string& path, uint64_t limit = UINT64_MAX,
                                              std::string* error = nullptr);
// The same for large ones, whose memory isn't set to zero first. Not mapped: a file that is cut meanwhile, or whose
// disk is pulled out, would end the program. One that takes more than the given memory is a std::bad_alloc.
struct FileBlock {
  BigBlock memory;
  size_t size = 0;
  std::span<const uint8_t> bytes() const { return {memory.get(), size}; }
};
std::optional<FileBlock> read_large_file(const std::string& path, uint64_t memory = UINT64_MAX,
                                         std::string* error = nullptr);
// Writes beside, then renames: the old file stays as it was until the new one is complete, also when the disk is full.
// Keeps mode, owner and group of a file that it replaces and follows a link to it. Where that is refused (somebody
// else's file or folder), the file itself gets the new content, once there is room for it.
// lasting: on the disk for good when this returns. Files that can be made anew needn't wait for that.
bool write_file(const std::string& path, std::span<const uint8_t> data, std::string* error = nullptr,
                bool lasting = true);
// Renames a damaged file, so that somebody can still look at it: <path>.damaged, or .damaged2 and so on where there is
// one already. The new path; empty: it could not be renamed.
std::string set_aside(const std::string& path, std::string* error = nullptr);

}  // namespace platform
