#include "platform/file.h"

#include <fcntl.h>
#include <stdlib.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <cstring>
#include <memory>
#include <new>

namespace platform {
namespace {

std::atomic<std::string (*)(int)> g_error_texts{nullptr};

void tell(std::string* error, int code) {
  if (error) *error = error_text(code);
}

struct Descriptor {
  int fd;
  ~Descriptor() {
    if (fd >= 0) close(fd);
  }
};

std::string resolved(const std::string& path) {
  const std::unique_ptr<char, decltype(&free)> real(realpath(path.c_str(), nullptr), &free);
  return real ? std::string(real.get()) : path;
}

// Creates a new file in the target's folder. The system applies the process's file mask to `mode`: this function can't
// do that itself, since reading the mask would change it for all threads. The new name is short, since the target's
// name may already have the greatest length.
int create_beside(const std::string& target, mode_t mode, std::string& name) {
  static std::atomic<unsigned> count{0};
  for (;;) {
    name = target.substr(0, target.rfind('/') + 1) + ".new-" + std::to_string(getpid()) + '-' + std::to_string(++count);
    const int fd = open(name.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, mode);
    if (fd >= 0 || errno != EEXIST) return fd;
  }
}

// Gives the new file the mode, owner and group of the file that it is to replace. Returns false if the system refuses
// that.
bool take_owner(int fd, const struct stat& old) {
  struct stat own;
  if (fstat(fd, &own) != 0) return false;
  const bool same = own.st_uid == old.st_uid && own.st_gid == old.st_gid;
  return (same || fchown(fd, old.st_uid, old.st_gid) == 0) && fchmod(fd, old.st_mode & 07777) == 0;
}

bool write_all(int fd, std::span<const uint8_t> data, bool lasting) {
  while (!data.empty()) {
    const ssize_t n = write(fd, data.data(), data.size());
    if (n < 0 && errno != EINTR) return false;
    if (n > 0) data = data.subspan(static_cast<size_t>(n));
  }
  return !lasting || fsync(fd) == 0;
}

// Writes the data into the existing file, which keeps its owner and mode. The old content is touched only if there is
// room for the new content.
bool write_into(const std::string& target, off_t old_size, std::span<const uint8_t> data, bool lasting) {
  const Descriptor file{open(target.c_str(), O_WRONLY | O_CLOEXEC)};
  if (file.fd < 0) return false;
  const auto size = static_cast<off_t>(data.size());
  if (const int code = size > old_size ? posix_fallocate(file.fd, old_size, size - old_size) : 0; code != 0) {
    if (ftruncate(file.fd, old_size) == 0) errno = code;
    return false;
  }
  return write_all(file.fd, data, false) && ftruncate(file.fd, size) == 0 && (!lasting || fsync(file.fd) == 0);
}

// Reads a file into the memory that room(size) returns. If room returns null, throws std::bad_alloc. Returns the size
// that was read. If reading fails, returns nothing, and `error` says why.
template <class Room>
std::optional<size_t> read_into(const std::string& path, uint64_t limit, std::string* error, const Room& room) {
  const auto fail = [&](int code) {
    tell(error, code);
    return std::nullopt;
  };
  const Descriptor file{open(path.c_str(), O_RDONLY | O_CLOEXEC | O_NONBLOCK)};
  struct stat info;
  if (file.fd < 0 || fstat(file.fd, &info) != 0) return fail(errno);
  if (!S_ISREG(info.st_mode)) return fail(S_ISDIR(info.st_mode) ? EISDIR : EINVAL);
  if (static_cast<uint64_t>(info.st_size) > limit) return fail(EFBIG);
  const auto size = static_cast<size_t>(info.st_size);
  uint8_t* const to = room(size);
  if (!to && size > 0) throw std::bad_alloc();
  size_t at = 0;
  while (at < size) {
    const ssize_t n = read(file.fd, to + at, size - at);
    if (n < 0 && errno == EINTR) continue;
    if (n < 0) return fail(errno);
    if (n == 0) break;  // another program has shortened the file meanwhile
    at += static_cast<size_t>(n);
  }
  return at;
}

}  // namespace

std::string error_text(int code) {
  const auto own = g_error_texts.load();
  const std::string text = own ? own(code) : std::string();
  return text.empty() ? strerror(code) : text;
}

void set_error_texts(std::string (*text)(int code)) {
  g_error_texts = text;
}

std::optional<std::vector<uint8_t>> read_file(const std::string& path, uint64_t limit, std::string* error) {
  std::vector<uint8_t> data;
  const auto read = read_into(path, limit, error, [&](size_t size) {
    data.resize(size);
    return data.data();
  });
  if (!read) return {};
  data.resize(*read);
  return data;
}

std::optional<FileBlock> read_large_file(const std::string& path, uint64_t memory, std::string* error) {
  FileBlock block;
  const auto read = read_into(path, UINT64_MAX, error, [&](size_t size) {
    if (size <= memory) block.memory = big_block(std::max<size_t>(size, 1));
    return block.memory.get();
  });
  if (!read) return {};
  block.size = *read;
  return block;
}

bool write_file(const std::string& path, std::span<const uint8_t> data, std::string* error, bool lasting) {
  const std::string target = resolved(path);
  struct stat old;
  const bool replaces = stat(target.c_str(), &old) == 0;
  if (replaces && !S_ISREG(old.st_mode)) {
    tell(error, S_ISDIR(old.st_mode) ? EISDIR : EINVAL);
    return false;
  }
  // The target is replaced by renaming, which needs no right to write into it. This check protects files that may not
  // be changed.
  if (replaces && access(target.c_str(), W_OK) != 0) {
    tell(error, errno);
    return false;
  }
  const auto fail = [&](int code) {
    tell(error, code);
    return false;
  };
  std::string beside;
  const Descriptor file{create_beside(target, replaces ? 0600 : 0666, beside)};
  const int code = file.fd < 0 ? errno : 0;
  if (replaces && (code == EACCES || code == EPERM || code == EROFS || (code == 0 && !take_owner(file.fd, old)))) {
    if (code == 0) unlink(beside.c_str());
    return write_into(target, old.st_size, data, lasting) || fail(errno);
  }
  if (code) return fail(code);
  if (write_all(file.fd, data, lasting) && rename(beside.c_str(), target.c_str()) == 0) return true;
  const int reason = errno;
  unlink(beside.c_str());
  return fail(reason);
}

std::string set_aside(const std::string& path, std::string* error) {
  std::string aside = path + ".damaged";
  struct stat there;
  for (int n = 2; lstat(aside.c_str(), &there) == 0; ++n) aside = path + ".damaged" + std::to_string(n);
  if (rename(path.c_str(), aside.c_str()) == 0) return aside;
  tell(error, errno);
  return {};
}

}  // namespace platform
