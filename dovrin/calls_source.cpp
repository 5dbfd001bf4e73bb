// The functions of the library that ask and steer a source: its state, its sizes, the position in a file.
#include "dovrin/dovrin.h"
#include "dovrin/session.h"

using dovrin::Session;
using dovrin::session;

HRESULT dovrin_start(DovrinHandle h, const DovrinStartFlags& flags) {
  Session* const s = session(h);
  return s ? s->start(flags) : E_INVALIDARG;
}
DovrinInterface dovrin_get_interface(DovrinHandle h) {
  Session* const s = session(h);
  return s ? s->source->faces() : DovrinInterface{};
}

DovrinState dovrin_get_state(DovrinHandle h) {
  Session* const s = session(h);
  return s ? s->state() : kStateStopped;
}
void dovrin_set_state(DovrinHandle h, DovrinState state) {
  if (Session* const s = session(h)) s->set_state(state);
}
bool dovrin_fsource(DovrinHandle h) {
  Session* const s = session(h);
  return s && s->info.kind <= kSourceVideo;
}
bool dovrin_fpreviewing(DovrinHandle h) {
  return dovrin_get_state(h) != kStateStopped;
}
bool dovrin_fcapturing(DovrinHandle h) {
  Session* const s = session(h);
  return s && s->recorder.running();
}
bool dovrin_fbroadcasting(DovrinHandle h) {
  Session* const s = session(h);
  return s && s->broadcaster.running();
}
void dovrin_reset(DovrinHandle h) {
  if (Session* const s = session(h)) s->reset();
}
void dovrin_notify(DovrinHandle h, int event, int /*value*/) {
  if (Session* const s = session(h)) s->notify(event);
}
void dovrin_put_trigger(DovrinHandle h, TriggerMode mode) {
  if (Session* const s = session(h)) s->put_trigger(mode);
}

// ---- Sizes

QSize dovrin_video_size(DovrinHandle h) {
  Session* const s = session(h);
  return s ? s->source->size(false) : QSize();
}
QSize dovrin_stillimage_size(DovrinHandle h) {
  Session* const s = session(h);
  return s ? s->source->size(true) : QSize();
}
std::vector<DovrinCapability> dovrin_get_capability(DovrinHandle h) {
  Session* const s = session(h);
  return s ? s->source->sizes(false) : std::vector<DovrinCapability>{};
}
std::vector<DovrinCapability> dovrin_get_stillimage_capability(DovrinHandle h) {
  Session* const s = session(h);
  return s ? s->source->sizes(true) : std::vector<DovrinCapability>{};
}
bool dovrin_has_stillimage(DovrinHandle h) {
  Session* const s = session(h);
  return s && s->info.kind == kSourceVideo && !s->source->sizes(true).empty();
}
bool dovrin_set_esize(DovrinHandle h, uint32_t size, bool still) {
  Session* const s = session(h);
  if (!s) return false;
  if (!still) s->reset();
  return s->source->set_size(size, still);
}

// ---- Files

int64_t dovrin_get_seek(DovrinHandle h) {
  Session* const s = session(h);
  return s ? s->source->duration() : 0;
}
int64_t dovrin_get_pos(DovrinHandle h) {
  Session* const s = session(h);
  return s ? s->source->position() : 0;
}
void dovrin_set_pos(DovrinHandle h, int64_t position) {
  if (Session* const s = session(h)) s->seek(position);
}
