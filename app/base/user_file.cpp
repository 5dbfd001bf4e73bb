#include "app/base/user_file.h"

#include <cstdio>
#include <filesystem>

#include "lintavo/lintavo.h"
#include "platform/file.h"
#include "platform/paths.h"
#include "ui/ask.h"

bool write_user_file(std::string_view extension, std::span<const uint8_t> data) {
  const std::string path = platform::get_user_data_path(extension);
  std::string error = "no data folder";
  if (!path.empty() && platform::write_file(path, data, &error)) return true;
  ui::ask(nullptr, format_text(lintavo_string("ids_userfile_notsaved"), path, error), ui::Ask::Warning);
  return false;
}

void read_user_file(std::string_view extension, uint64_t limit,
                    const std::function<bool(std::span<const uint8_t>)>& take) {
  const std::string path = platform::get_user_data_path(extension);
  std::error_code ignored;
  if (path.empty() || !std::filesystem::exists(path, ignored)) return;
  const auto data = platform::read_file(path, limit);
  if (data && take(*data)) return;
  const std::string aside = path + ".damaged";
  std::filesystem::rename(path, aside, ignored);
  ui::ask(nullptr, format_text(lintavo_string("ids_userfile_damaged"), path, aside), ui::Ask::Warning);
}
