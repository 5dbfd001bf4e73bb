#include "camlib/isp/rows.h"

#include <atomic>
#include <vector>

extern const RowSet kRowsBase;

namespace {

const std::vector<const RowSet*>& sets() {
  static const std::vector<const RowSet*> all = [] {
    std::vector<const RowSet*> v{&kRowsBase};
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
