// The undo functions of CScopeView.
#include <algorithm>

#include "app/imagewin/scope_view_private.h"

UrHistory& CScopeView::history() {
  return d->history;
}

bool CScopeView::may_undo() const {
  return !count() || !count()->holds_history();
}

void CScopeView::push_undo(const QString& name) {
  d->history.push({.image = d->image, .placing = d->placing, .name = name});
  emit history_changed();
}

void CScopeView::push_cut(const QString& name) {
  d->history.push({.placing = d->placing, .name = name});
  emit history_changed();
}

void CScopeView::undo_to(int index) {
  if (!d->history.at(index) || index == d->history.current() || !may_undo() || !finish_parts()) return;
  if (!d->history.at(index)) return;  // finish_parts() may have changed the history
  const int step = index < d->history.current() ? -1 : 1;
  while (d->history.current() != index) undo_step(d->history.current() + step);
  undo_apply_current();
}

// Goes to the entry `index`, which is the one before or after the current entry. If entries that lay between them were
// removed, the shapes on the picture still go through each placing of the removed entries in turn (see UrEntry::way).
void CScopeView::undo_step(int index) {
  const bool back = index < d->history.current();
  std::vector<Placing> way = d->history.at(std::max(index, d->history.current()))->way;
  if (back) std::ranges::reverse(way);
  d->history.set_current(index);
  const UrEntry entry = *d->history.at(index);
  if (!entry.image) return;
  d->image = entry.image;
  way.push_back(entry.placing);
  for (const Placing& next : way) place_image(d->placing.moved.inverted() * next.moved, next);
}

void CScopeView::undo_drop_last() {
  const int last = static_cast<int>(d->history.entries().size()) - 1;
  if (last < 1) return;
  const bool applied = d->history.current() == last;
  if (applied) undo_step(last - 1);
  d->history.remove(last);
  if (applied) {
    undo_apply_current();
  } else {
    emit history_changed();
  }
}

void CScopeView::undo_remove(std::vector<int> rows) {
  std::sort(rows.begin(), rows.end());
  rows.erase(std::unique(rows.begin(), rows.end()), rows.end());
  std::erase_if(rows, [&](int row) { return row < 1 || !d->history.at(row); });
  if (rows.empty() || !may_undo() || !finish_parts()) return;
  std::vector<int> cuts;
  for (const int row : rows) {
    if (!d->history.at(row)->image) cuts.push_back(d->history.cuts_before(row));
  }
  const bool current_goes = std::binary_search(rows.begin(), rows.end(), d->history.current());
  while (std::binary_search(rows.begin(), rows.end(), d->history.current())) undo_step(d->history.current() - 1);
  for (size_t i = rows.size(); i-- > 0;) d->history.remove(rows[i]);
  const Private::Handling handling(*d);
  if (!cuts.empty()) count()->remove_cuts(cuts);
  if (current_goes) {
    undo_apply_current();
  } else {
    emit history_changed();
  }
}

void CScopeView::undo_forget(int row) {
  d->history.remove(row);
  emit history_changed();
}

// Updates the window after undo_step has changed the current entry and the picture.
void CScopeView::undo_apply_current() {
  if (d->history.current() < 0) return;
  if (d->history.at(d->history.current())->image) UpdateLayout();
  const int cuts = d->history.cuts_before(static_cast<int>(d->history.entries().size()));
  if (cuts > 0) {
    const Private::Handling handling(*d);
    count()->keep_cuts(d->history.cuts_before(d->history.current() + 1));
  }
  UpdateTitle();
  viewport()->update();
  emit history_changed();
}
