#include "camlib/isp/rows.h"

#include <atomic>
#include <vector>

extern const RowSet kRowsBase, kRowsAvx2, kRowsAvx512;

namespace {

const std::vector<const RowSet*>& sets() {
  static const std::vector<const RowSet*> all = [] {
    std::vector<const RowSet*> v{&kRowsBase};
    __builtin_cpu_init();
    if (__builtin_cpu_supports("x86-64-v3")) v.push_back(&kRowsAvx2);
    if (__builtin_cpu_supports("x86-64-v4") && __builtin_cpu_supports("avx512vbmi")) v.push_back(&kRowsAvx512);
    return v;
  }();
  return all;
}
std::atomic<const RowSet*> chosen{nullptr};

}  // namespace

std::span<const RowSet* const> row_sets() {
  return sets();
}
const RowSet& row_set() {
  const RowSet* set = chosen;
  return set ? *set : *sets().back();
}
void use_row_set(const RowSet& set) {
  chosen = &set;
}
