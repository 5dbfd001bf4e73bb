// The functions of CScopeView that manage its parts.
#include <QAbstractItemView>
#include <QApplication>
#include <algorithm>

#include "app/imagewin/scope_view_private.h"

void CScopeView::add_parts(std::vector<std::unique_ptr<ViewPart>> parts) {
  for (auto& part : parts) {
    if (part) d->joining.push_back(std::move(part));
  }
  if (d->depth == 0) d->settle_parts();
}

const std::vector<std::unique_ptr<ViewPart>>& CScopeView::parts() const {
  return d->parts;
}
bool CScopeView::handling() const {
  return d->depth > 0;
}

bool CScopeView::finish_parts() {
  // A value that the user is still typing into a pane's list must be taken, too: the list takes it when its editor
  // loses the focus.
  QWidget* const focus = QApplication::focusWidget();
  for (QWidget* w = focus ? focus->parentWidget() : nullptr; w; w = w->parentWidget()) {
    if (!qobject_cast<QAbstractItemView*>(w)) continue;
    focus->clearFocus();
    break;
  }
  bool all = true;
  d->each([&](ViewPart& part) { all &= part.finish(); });
  d->grabbed = nullptr;
  return all;
}

void CScopeView::cancel_parts() {
  d->each([](ViewPart& part) { part.cancel(); });
  d->grabbed = nullptr;
  end_hand();
}

void CScopeView::for_parts(const std::function<void(ViewPart&)>& tell) {
  d->each(tell);
}

void CScopeView::tell_parts(const ImageChange& change) {
  d->tell(change);
}

std::vector<uint8_t> CScopeView::save_layers(QPoint corner) const {
  const DrawnLayers* const drawn = layers();
  return drawn ? drawn->save(corner) : std::vector<uint8_t>();
}

void CScopeView::set_mode(ViewPart* part) {
  ViewPart* const former = d->mode;
  const Private::Handling handling(*d);
  if (former && former != part) former->finish();
  d->mode = part;
  d->grabbed = nullptr;
  end_hand();
  if (former && former != part) former->mode_ended();
  update_cursor();
  if (has_shell()) shell().refresh_commands();
}

ViewPart* CScopeView::mode() const {
  return d->mode;
}

bool CScopeView::handle_at(QPointF view) const {
  return std::ranges::any_of(d->parts, [&](const auto& part) { return part->has_handle(view); });
}
