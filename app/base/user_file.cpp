#include "app/base/user_file.h"

#include <filesystem>
#include <map>

#include "lintavo/lintavo.h"
#include "platform/file.h"
#include "platform/paths.h"
#include "ui/ask.h"

namespace {
// The files that must not be replaced: those that couldn't be read, and damaged ones that couldn't be set aside. The
// key is the file's path, and the value says what went wrong.
std::map<std::string, std::string> unread;
}  // namespace

std::string user_file_path(std::string_view name) {
  std::filesystem::path path = platform::get_user_data_path(name);
  if (!path.empty() && !name.starts_with('.')) path.replace_filename(name);
  return path.string();
}

bool write_user_file(std::string_view name, std::span<const uint8_t> data) {
  const std::string path = user_file_path(name);
  std::string error = "no data folder";
  if (const auto reason = unread.find(path); reason != unread.end())
    error = reason->second;
  else if (!path.empty() && platform::write_file(path, data, &error))
    return true;
  ui::ask(nullptr, format_text(lintavo_string("ids_userfile_notsaved"), path, error), ui::Ask::Warning);
  return false;
}

void read_user_file(std::string_view name, uint64_t limit, const std::function<bool(std::span<const uint8_t>)>& take,
                    const char* message_key) {
  const std::string path = user_file_path(name);
  unread.erase(path);
  std::error_code ignored;
  if (path.empty() || !std::filesystem::exists(path, ignored)) return;
  std::string error;
  const auto data = platform::read_file(path, limit, &error);
  if (data && take(*data)) return;
  const std::string aside = data ? platform::set_aside(path, &error) : std::string();
  if (aside.empty()) {
    unread[path] = error;
    ui::ask(nullptr, format_text(lintavo_string("ids_userfile_unread"), path, error), ui::Ask::Warning);
  } else {
    ui::ask(nullptr, format_text(lintavo_string(message_key), path, aside), ui::Ask::Warning);
  }
}
