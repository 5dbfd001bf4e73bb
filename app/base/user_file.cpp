#include "app/base/user_file.h"

#include <cstdio>
#include <filesystem>

#include "lintavo/lintavo.h"
#include "platform/file.h"
#include "platform/paths.h"
#include "ui/ask.h"

std::string user_file_path(std::string_view name) {
  std::filesystem::path path = platform::get_user_data_path(name);
  if (!path.empty() && !name.starts_with('.')) path.replace_filename(name);
  return path.string();
}

bool write_user_file(std::string_view name, std::span<const uint8_t> data) {
  const std::string path = user_file_path(name);
  std::string error = "no data folder";
  if (!path.empty() && platform::write_file(path, data, &error)) return true;
  ui::ask(nullptr, format_text(lintavo_string("ids_userfile_notsaved"), path, error), ui::Ask::Warning);
  return false;
}

void read_user_file(std::string_view name, uint64_t limit, const std::function<bool(std::span<const uint8_t>)>& take,
                    const char* message_key) {
  const std::string path = user_file_path(name);
  std::error_code ignored;
  if (path.empty() || !std::filesystem::exists(path, ignored)) return;
  const auto data = platform::read_file(path, limit);
  if (data && take(*data)) return;
  const std::string aside = path + ".damaged";
  std::filesystem::rename(path, aside, ignored);
  ui::ask(nullptr, format_text(lintavo_string(message_key), path, aside), ui::Ask::Warning);
}
