// Opens a large folder twice, as if on two days, and measures how much of the work for its thumbnails is repeated on
// the second day. The cache has room for only a third of the thumbnails.
#include <unistd.h>

#include <QTemporaryDir>
#include <cstdio>
#include <ctime>
#include <filesystem>
#include <fstream>
#include <string>

#include "app/imagewin/browser/thumb_cache.h"
#include "morvessa/morvessa.h"
#include "platform/clock.h"

namespace {

constexpr size_t kFiles = 12000;

// Returns whether all other threads of this program sleep.
bool all_sleep() {
  const std::string own = std::to_string(gettid());
  for (const auto& thread : std::filesystem::directory_iterator("/proc/self/task")) {
    std::string line;
    std::getline(std::ifstream(thread.path() / "stat"), line);  // the line has the form "NUMBER (NAME) STATE ..."
    if (thread.path().filename() != own && line.find(") S") == std::string::npos) return false;
  }
  return true;
}

// Waits until all other threads of this program sleep, however long that takes on a busy machine.
void wait_for_threads() {
  for (int still = 0; still < 10; still = all_sleep() ? still + 1 : 0) platform::pause_ms(10);
}

// Opens the folder with a new cache. Returns how many processor milliseconds the cache needs for the thumbnails that it
// makes in advance.
double open_folder(const std::string& kept, const std::vector<ThumbFile>& files, uint64_t limit) {
  ThumbCache cache(kept, limit);
  wait_for_threads();  // at its start the cache deletes thumbnails until it is below its limit
  const std::clock_t start = std::clock();
  cache.set_files(0, files);
  wait_for_threads();
  return 1000.0 * static_cast<double>(std::clock() - start) / CLOCKS_PER_SEC;
}

}  // namespace

int main() {
  const QTemporaryDir folder;
  const std::string path = folder.filePath("a.png").toStdString(), kept = folder.filePath("thumbs").toStdString();
  ImageFile picture;
  picture.image = PackedDib::create(400, 300, 24);
  std::string error;
  if (!Morvessa_Save(path, picture, {}, error)) return puts(error.c_str()), 1;
  std::vector<ThumbFile> files;
  for (size_t i = 0; i < kFiles; ++i)
    // With different times, the same file counts as many files.
    files.push_back({i + 1, path, 0, static_cast<int64_t>(i)});

  open_folder(kept, {files[0]}, UINT64_MAX);
  const uint64_t limit = std::filesystem::file_size(kept + '/' + thumb_name(files[0])) * kFiles / 3;
  const double first = open_folder(kept, files, limit), next = open_folder(kept, files, limit);
  printf("%.0f ms on the first day, %.0f ms on the next\n", first, next);
  printf("ratio: thumbs next day/all = %.3f\n", next / first);
}
