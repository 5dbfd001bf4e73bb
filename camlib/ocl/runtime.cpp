#include "camlib/ocl/runtime.h"

#include <dlfcn.h>

#include <atomic>

#include "platform/mutex.h"

namespace {
OclApi g_api;
std::atomic<bool> g_ready{false};
}  // namespace

bool ocl_load(const char* file) {
  static platform::Mutex lock;
  platform::Lock guard(lock);
  if (g_ready) return true;
  void* const library = dlopen(file, RTLD_NOW | RTLD_LOCAL);
  if (!library) return false;
#define OCL_FIND(name) \
  if (!(g_api.name = reinterpret_cast<decltype(g_api.name)>(dlsym(library, #name)))) return false;
  OCL_FUNCTIONS(OCL_FIND)
#undef OCL_FIND
  return g_ready = true;
}

const OclApi* ocl_api() {
  return g_ready ? &g_api : nullptr;
}
