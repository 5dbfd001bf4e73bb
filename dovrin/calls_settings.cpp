// The library's functions for settings of a source, and for its dark field.
#include <utility>

#include "dovrin/session.h"
#include "morvessa/pixels.h"

using dovrin::on;
using dovrin::Session;

HRESULT dovrin_get_fbs(DovrinHandle h, int item, int& value) {
  return on(
      h, [&](Session& s) { return s.source->item(dovrin::kFbs, item, value); }, E_INVALIDARG);
}
HRESULT dovrin_put_fbs(DovrinHandle h, int item, int value) {
  return on(
      h, [=](Session& s) { return s.source->put_item(dovrin::kFbs, item, value); }, E_INVALIDARG);
}
HRESULT dovrin_get_nxp(DovrinHandle h, int item, int& value) {
  return on(
      h, [&](Session& s) { return s.source->item(dovrin::kNxp, item, value); }, E_INVALIDARG);
}
HRESULT dovrin_put_nxp(DovrinHandle h, int item, int value) {
  const int number = item & ~kItemDragging;
  return on(
      h, [=](Session& s) { return s.source->put_item(dovrin::kNxp, number, value); }, E_INVALIDARG);
}
HRESULT dovrin_range_nxp(DovrinHandle h, int item, int& min, int& max, int& def) {
  return on(
      h, [&](Session& s) { return s.source->item_range(item, min, max, def); }, E_INVALIDARG);
}
int dovrin_get_flip(DovrinHandle h) {
  return on(h, [](Session& s) { return s.source->flip(); });
}
void dovrin_put_flip(DovrinHandle h, int value, int mask) {
  on(h, [=](Session& s) { s.source->put_flip((s.source->flip() & ~mask) | (value & mask)); });
}
bool dovrin_get_chrome(DovrinHandle h) {
  return on(h, [](Session& s) { return s.source->chrome(); });
}
void dovrin_put_chrome(DovrinHandle h, bool grey) {
  on(h, [=](Session& s) { s.source->put_chrome(grey); });
}
bool dovrin_get_negative(DovrinHandle h) {
  return on(h, [](Session& s) { return s.source->negative(); });
}
void dovrin_put_negative(DovrinHandle h, bool negative) {
  on(h, [=](Session& s) { s.source->put_negative(negative); });
}

// ---- Dark field

namespace {
IDfc* dark_field(DovrinHandle h) {
  return on(h, [](Session& s) { return s.source->dark_field(); });
}
const char16_t* utf16(const QString& path) {
  return reinterpret_cast<const char16_t*>(path.utf16());
}
}  // namespace

bool dovrin_is_dfc(DovrinHandle h) {
  IDfc* const d = dark_field(h);
  return d && d->IsEnabled() == 1;
}
bool dovrin_has_dfc(DovrinHandle h) {
  IDfc* const d = dark_field(h);
  return d && d->HasImage() == 1;
}
void dovrin_dfc_enable(DovrinHandle h, bool on) {
  if (IDfc* const d = dark_field(h)) d->Enable(on);
}
bool dovrin_dfc_capture(DovrinHandle h, int frames) {
  return on(h, [=](Session& s) { return s.capture_dark(frames); });
}
HRESULT dovrin_dfc_import(DovrinHandle h, const QString& path) {
  IDfc* const d = dark_field(h);
  return d ? d->Import(utf16(path)) : E_NOTIMPL;
}
HRESULT dovrin_dfc_export(DovrinHandle h, const QString& path) {
  IDfc* const d = dark_field(h);
  return d ? d->Export(utf16(path)) : E_NOTIMPL;
}
void dovrin_dfc_reset(DovrinHandle h, int width, int height) {
  IDfc* const d = dark_field(h);
  if (!d) return;
  if (on(h, [](Session& s) { return morvessa::on_its_side(s.source->orientation()); })) std::swap(width, height);
  d->Reset(width, height);
}
