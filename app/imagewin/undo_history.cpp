#include "app/imagewin/undo_history.h"

#include <algorithm>
#include <utility>

void UrHistory::push(UrEntry entry) {
  static uint64_t pushed = 0;
  entry.number = ++pushed;
  entry.name.truncate(79);
  entries_.erase(entries_.begin() + (current_ + 1), entries_.end());
  entries_.push_back(std::move(entry));
  current_ = static_cast<int>(entries_.size()) - 1;
}

UrEntry* UrHistory::at(int index) {
  return index >= 0 && index < static_cast<int>(entries_.size()) ? &entries_[static_cast<size_t>(index)] : nullptr;
}

UrEntry* UrHistory::picture() {
  int index = current_;
  while (index > 0 && !at(index)->image) --index;
  return at(index);
}

void UrHistory::remove(int index) {
  if (!at(index)) return;
  if (UrEntry* const next = at(index + 1)) {
    UrEntry& gone = *at(index);
    if (gone.placing != (next->way.empty() ? next->placing : next->way.front())) gone.way.push_back(gone.placing);
    next->way.insert(next->way.begin(), gone.way.begin(), gone.way.end());
  }
  entries_.erase(entries_.begin() + index);
  if (current_ >= index) --current_;
}

void UrHistory::clear() {
  entries_.clear();
  current_ = -1;
}

int UrHistory::cuts_before(int end) const {
  return static_cast<int>(
      std::count_if(entries_.begin(), entries_.begin() + end, [](const UrEntry& e) { return !e.image; }));
}
