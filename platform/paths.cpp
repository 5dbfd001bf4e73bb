#include "platform/paths.h"

#include <limits.h>
#include <unistd.h>

#include <cstdlib>
#include <filesystem>

#include "platform/mutex.h"

namespace platform {
namespace {
Mutex names_mutex;
std::string company_name GUARDED_BY(names_mutex) = "Halvoria";
std::string application_name GUARDED_BY(names_mutex) = "Ortelan";
}  // namespace

void set_data_names(std::string company, std::string application) {
  Lock lock(names_mutex);
  company_name = safe_file_name(company);
  application_name = safe_file_name(application);
}

std::string executable_path() {
  // The path is read only once, since the link ends in " (deleted)" after an update has replaced the running program.
  static const std::string path = [] {
    std::error_code error;
    return std::filesystem::read_symlink("/proc/self/exe", error).string();
  }();
  return path;
}

std::string get_user_data_path(std::string_view extension) {
  namespace fs = std::filesystem;
  fs::path folder;
  if (const char* data = getenv("XDG_DATA_HOME"); data && *data == '/') {
    folder = data;
  } else if (const char* home = getenv("HOME"); home && *home == '/') {
    folder = fs::path(home) / ".local/share";
  } else {
    return {};
  }
  {
    Lock lock(names_mutex);
    folder = folder / company_name / application_name;
  }
  std::error_code error;
  fs::create_directories(folder, error);
  if (error) return {};
  return (folder / (fs::path(executable_path()).stem().string() + std::string(extension))).string();
}

std::string find_exe_side_file(std::string_view extension) {
  namespace fs = std::filesystem;
  const fs::path program = executable_path();
  const std::string name = program.stem().string() + std::string(extension);
  const fs::path folder = program.parent_path();
  std::error_code error;
  const fs::path above = folder.parent_path() / name;
  return (fs::exists(above, error) ? above : folder / name).string();
}

std::string safe_file_name(std::string_view text) {
  std::string out;
  for (const char c : text) {
    const auto byte = static_cast<unsigned char>(c);
    out += byte < 32 || byte == 127 || c == '/' || c == '\\' ? '_' : c;
  }
  if (out.size() > 200) {
    size_t end = 200;
    while (end > 0 && (static_cast<unsigned char>(out[end]) & 0xC0) == 0x80) --end;  // don't cut inside a character
    out.resize(end);
  }
  if (out == "." || out == "..") out.assign(out.size(), '_');
  return out;
}

std::string portable_file_name(std::string_view text) {
  std::string out = safe_file_name(text);
  for (char& c : out) {
    if (std::string_view(":*?\"<>|").find(c) != std::string_view::npos) c = '_';
  }
  return out;
}

}  // namespace platform
