// The functions of CScopeView for becoming the active view, and for the information in the status bar.
#include "app/imagewin/dib_image.h"
#include "app/imagewin/scope_view_private.h"
#include "lintavo/lintavo.h"

void CScopeView::show_cursor(QPointF view, bool over) {
  d->cursor = over ? std::optional(view) : std::nullopt;
  const QSize size = picture_size();
  const Point32 pixel = over && !size.isEmpty() ? map().pixel_at(view) : Point32{-1, -1};
  const bool inside = QRect(QPoint(), size).contains(pixel.x, pixel.y);
  emit cursor_at(view, inside);
  if (!has_shell() || !(d->kind & (Image | Ser))) return;
  shell().set_status(StatusPane::Cursor, inside ? format_text("%d, %d", pixel.x, pixel.y) : QString());
  shell().set_status(StatusPane::Colour, inside ? pixel_text(d->image, pixel) : QString());
}

// Updates the position and the colour in the status bar. They may have changed although the mouse hasn't moved.
void CScopeView::renew_cursor() {
  if (d->cursor) show_cursor(*d->cursor, true);
}

void CScopeView::update_status() {
  if (!has_shell() || shell().active_view() != this || !(d->kind & (Image | Ser))) return;
  const QSize size = picture_size();
  shell().set_status(StatusPane::Source, d->path);
  shell().set_status(
      StatusPane::Size,
      size.isEmpty() ? QString() : format_text("%u %s %u", size.width(), lintavo_string("ids_mul"), size.height()));
}

ActiveView& ActiveView::instance() {
  static ActiveView active;
  return active;
}

void set_active_view(CScopeView* view) {
  if (view) view->activate();
  emit ActiveView::instance().changed(view);
}

void CScopeView::activate() {
  update_status();
  d->each([](ViewPart& part) { part.activated(); });
}
