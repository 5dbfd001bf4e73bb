// The settings of what is drawn over the picture, kept in the profile.
#include <algorithm>
#include <optional>

#include "dovrin/session.h"
#include "platform/bytes.h"

namespace {

constexpr char kGeo[] = "MarkerGeo", kTxt[] = "MarkerTxt", kCaptureAfter[] = "CaptureAfter";

struct Markers {
  std::optional<platform::SettingsKey> key;
  MarkerGeo geo;
  MarkerTxt txt;
  bool capture_after = false;
};
Markers& markers() {
  static Markers m;
  return m;
}

// Both records as rows of 32-bit fields, in the order of their members.
template <class F>
void fields(MarkerGeo& g, F f) {
  for (uint32_t* v : {&g.type, &g.colour, &g.flags, &g.size1, &g.size2, &g.size3, &g.size4}) f(*v);
  for (int32_t* v : {&g.x, &g.y}) {
    uint32_t u = static_cast<uint32_t>(*v);
    f(u);
    *v = static_cast<int32_t>(u);
  }
  f(g.rotation);
}
template <class F>
void fields(MarkerTxt& t, F f) {
  for (uint32_t* v : {&t.position, &t.font_size, &t.font_weight, &t.background, &t.show_scale, &t.show_magnification,
                      &t.scale_colour, &t.date_format, &t.date_colour, &t.show_clarity, &t.clarity_colour})
    f(*v);
}

template <class Record>
void load(const platform::SettingsKey& key, const char* name, Record& record) {
  const auto stored = key.binary(name);
  if (!stored) return;
  platform::ByteReader in(*stored);
  Record read;
  fields(read, [&](uint32_t& v) { v = in.u32(); });
  if (in.ok() && in.left() == 0) record = dovrin::limited(read);
}
template <class Record>
void store(const char* name, Record record) {
  if (!markers().key) return;
  platform::ByteWriter out;
  fields(record, [&](uint32_t& v) { out.u32(v); });
  markers().key->put_binary(name, out.data());
}

}  // namespace

namespace dovrin {

MarkerGeo limited(MarkerGeo g) {
  g.type = std::min(g.type, 5u);
  for (uint32_t* size : {&g.size1, &g.size2, &g.size3, &g.size4}) *size = std::clamp(*size, 1u, 100u);
  g.x = std::clamp(g.x, -50, 50);
  g.y = std::clamp(g.y, -50, 50);
  g.rotation = std::min(g.rotation, 360000u);
  return g;
}

MarkerTxt limited(MarkerTxt t) {
  t.position = std::clamp(t.position, 1u, 4u);
  t.font_size = std::min(t.font_size, 4u);
  t.font_weight = std::min(t.font_weight, 2u);
  t.background = std::min(t.background, 2u);
  t.date_format = std::min(t.date_format, 3u);
  for (uint32_t* flag : {&t.show_scale, &t.show_magnification, &t.show_clarity}) *flag = *flag != 0;
  return t;
}

}  // namespace dovrin

void marker_init(const platform::SettingsKey& root) {
  Markers& m = markers();
  m = {};
  m.key = root.sub("Marker");
  load(*m.key, kGeo, m.geo);
  load(*m.key, kTxt, m.txt);
  m.capture_after = m.key->dword(kCaptureAfter).value_or(0) != 0;
}
void marker_fini() {
  markers() = {};
}

MarkerGeo marker_get_markergeo() {
  return markers().geo;
}
void marker_set_markergeo(const MarkerGeo& record) {
  markers().geo = dovrin::limited(record);
  store(kGeo, markers().geo);
}
MarkerTxt marker_get_markertxt() {
  return markers().txt;
}
void marker_set_markertxt(const MarkerTxt& record) {
  markers().txt = dovrin::limited(record);
  store(kTxt, markers().txt);
}
bool marker_get_captureafter() {
  return markers().capture_after;
}
void marker_set_captureafter(bool on) {
  markers().capture_after = on;
  if (markers().key) markers().key->put_dword(kCaptureAfter, on);
}
