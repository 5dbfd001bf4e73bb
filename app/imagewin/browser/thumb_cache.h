// Small pictures of image files, made in the background and kept on the disk.
#pragma once
#include <cstdint>
#include <string>
#include <thread>
#include <unordered_set>
#include <vector>

#include "platform/message.h"
#include "platform/mutex.h"

class QImage;

struct ThumbFile {
  uint64_t id = 0;  // the caller's own, never used again for another file or another state of the same one
  std::string path;
  uint64_t size = 0;
  int64_t modified = 0;  // ns since 1970
};
std::string thumb_name(const ThumbFile&);  // its file in the cache

// Two threads that leave the processors to everybody else. They make what a window lacks, then, on the disk alone, the
// rest of its folder. Its functions are for the main thread.
class ThumbCache {
 public:
  static constexpr int kSide = 256;     // pixels of the longer side
  static constexpr uint32_t kMade = 2;  // number of its messages; w: id, payload: QImage, null for an unreadable file

  // folder: made when it is missing; empty: nothing is kept. limit: bytes there, beyond which the oldest go at start.
  explicit ThumbCache(std::string folder, uint64_t limit = uint64_t{256} << 20);
  ~ThumbCache();  // waits for the files in work
  ThumbCache(const ThumbCache&) = delete;
  ThumbCache& operator=(const ThumbCache&) = delete;

  // The files that window `to` shows, in its order; they take the place of all that was asked before.
  void set_files(platform::WindowId to, std::vector<ThumbFile> files);
  // Places in that list whose pictures the window lacks, most urgent first.
  void need(std::vector<size_t> places);

 private:
  struct Task;
  void work();
  bool next(Task&) REQUIRES(mutex_);  // false: nothing to do now
  QImage make(const ThumbFile&) const;
  std::string kept(const ThumbFile&) const;
  void trim() const;

  const std::string folder_;
  const uint64_t limit_;
  platform::Mutex mutex_;
  platform::Condition wake_;
  bool stop_ GUARDED_BY(mutex_) = false;
  platform::WindowId to_ GUARDED_BY(mutex_) = 0;
  std::vector<ThumbFile> files_ GUARDED_BY(mutex_);
  std::vector<size_t> needed_ GUARDED_BY(mutex_);
  size_t next_ GUARDED_BY(mutex_) = 0;  // of the rest
  size_t left_ GUARDED_BY(mutex_) = 0;  // how many of the rest nobody has looked at
  std::unordered_set<uint64_t> done_ GUARDED_BY(mutex_), in_work_ GUARDED_BY(mutex_);  // ids
  std::vector<std::thread> threads_;
};
