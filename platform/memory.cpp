#include "platform/memory.h"

#include <sys/mman.h>

#include <cstdio>
#include <cstdlib>

namespace platform {

uint64_t memory_available() {
  uint64_t kilobytes = 0;
  if (FILE* f = fopen("/proc/meminfo", "re")) {
    char line[128];
    while (fgets(line, sizeof line, f)) {
      unsigned long long n;
      if (sscanf(line, "MemAvailable: %llu", &n) == 1) {
        kilobytes = n;
        break;
      }
    }
    fclose(f);
  }
  // If the value is unknown, the allocation itself must show whether there is room.
  return kilobytes ? kilobytes * 1024 : UINT64_MAX;
}

void BigBlockFree::operator()(uint8_t* p) const noexcept {
  free(p);
}

BigBlock big_block(size_t bytes) {
  constexpr size_t kHuge = size_t{2} << 20;
  if (bytes < kHuge) return BigBlock(static_cast<uint8_t*>(malloc(bytes ? bytes : 1)));
  if (bytes > SIZE_MAX - kHuge) return nullptr;
  const size_t whole = (bytes + kHuge - 1) / kHuge * kHuge;
  void* p = aligned_alloc(kHuge, whole);
  if (p) madvise(p, whole, MADV_HUGEPAGE);
  return BigBlock(static_cast<uint8_t*>(p));
}

}  // namespace platform
