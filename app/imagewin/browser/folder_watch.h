// The image files of one folder, read and followed on a thread of its own: a folder of thousands of files, on a slow
// disk or on a server that no longer answers, never holds up a window.
#pragma once
#include <QCollator>
#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "platform/message.h"

struct FolderFile {
  std::string name;  // as the file system has it
  uint64_t size = 0;
  int64_t modified = 0;  // ns since 1970
  bool operator==(const FolderFile&) const = default;
};

struct FolderFiles {
  std::vector<FolderFile> files;  // regular ones that the mode's readers open, by name: "a9" stands before "a10"
  std::string error;              // why the folder can't be read; empty: it was
};

QCollator name_order();  // "a9" before "a10", as the user's language has it

// On a thread of its own, for what may hang in the file system: the end of the program doesn't wait for it.
void run_aside(std::function<void()> work);

class FolderWatch {
 public:
  static constexpr uint32_t kRead = 1;  // number of its messages; w: id(), payload: FolderFiles

  // Tells `to` what the folder holds, and again after each change.
  FolderWatch(platform::WindowId to, std::string folder);
  ~FolderWatch();  // returns at once; what still hangs in the file system ends by itself and tells nobody
  FolderWatch(const FolderWatch&) = delete;
  FolderWatch& operator=(const FolderWatch&) = delete;

  uint64_t id() const;  // unlike that of any other, before and after

  // At exit: gives all that runs aside a moment to end. Not what hangs.
  static void wait_for_all();

 private:
  struct State;
  std::shared_ptr<State> state_;
};
