// Reads and stores the settings of the overlays: the marker, the texts, and whether captures include them.
#include <QDateTime>
#include <QLocale>
#include <algorithm>
#include <optional>
#include <tuple>

#include "dovrin/session.h"
#include "platform/bytes.h"

namespace {

constexpr char kGeo[] = "MarkerGeo", kTxt[] = "MarkerTxt", kCaptureAfter[] = "CaptureAfter";

struct Markers {
  std::optional<platform::SettingsKey> root, key;
  MarkerGeo geo;
  MarkerTxt txt;
  bool capture_after = false;
};
Markers& markers() {
  static Markers m;
  return m;
}

// Returns the record's members in the order in which the settings hold them. There each member takes 32 bits.
auto fields(MarkerGeo& g) {
  return std::tie(g.type, g.colour, g.flags, g.size1, g.size2, g.size3, g.size4, g.x, g.y, g.rotation);
}
auto fields(MarkerTxt& t) {
  return std::tie(t.position, t.font_size, t.font_weight, t.background, t.show_scale, t.show_magnification,
                  t.scale_colour, t.date_format, t.date_colour, t.show_clarity, t.clarity_colour);
}

template <class Record>
void load(const platform::SettingsKey& key, const char* name, Record& record) {
  const auto stored = key.binary(name);
  if (!stored) return;
  platform::ByteReader in(*stored);
  Record read;
  std::apply([&]<class... T>(T&... field) { ((field = static_cast<T>(in.u32())), ...); }, fields(read));
  if (in.ok() && in.left() == 0) record = dovrin::limited(read);
}
template <class Record>
void store(const char* name, Record record) {
  if (!markers().key) return;
  platform::ByteWriter out;
  std::apply([&](const auto&... field) { (out.u32(static_cast<uint32_t>(field)), ...); }, fields(record));
  markers().key->put_binary(name, out.data());
}

}  // namespace

namespace dovrin {

std::optional<platform::SettingsKey> profile() {
  return markers().root;
}

MarkerGeo limited(MarkerGeo g) {
  g.type = std::min(g.type, MarkerGeo::kCrossCircle);
  for (uint32_t* size : {&g.size1, &g.size2, &g.size3, &g.size4}) *size = std::clamp(*size, 1u, 100u);
  g.x = std::clamp(g.x, -50, 50);
  g.y = std::clamp(g.y, -50, 50);
  g.rotation = std::min(g.rotation, 360000u);
  return g;
}

MarkerTxt limited(MarkerTxt t) {
  t.position = std::clamp(t.position, MarkerTxt::kLeftTop, MarkerTxt::kRightBottom);
  t.font_size = std::min(t.font_size, MarkerTxt::kLargest);
  t.font_weight = std::min(t.font_weight, MarkerTxt::kHeavy);
  t.background = std::min(t.background, MarkerTxt::kWhite);
  t.date_format = std::min(t.date_format, MarkerTxt::kNumericDate);
  return t;
}

}  // namespace dovrin

void marker_init(const platform::SettingsKey& root) {
  Markers& m = markers();
  m = {};
  m.root = root;
  m.key = root.sub("Marker");
  load(*m.key, kGeo, m.geo);
  load(*m.key, kTxt, m.txt);
  // Astronomy mode ignores this setting, since it has no control for it. Otherwise a marker that was set at the
  // microscope would appear in every picture of the sky.
  m.capture_after = !dovrin::setup().astronomy && m.key->dword(kCaptureAfter).value_or(0) != 0;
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

QString marker_date_text(MarkerTxt::Date format, std::chrono::system_clock::time_point moment) {
  const QDateTime local = QDateTime::fromSecsSinceEpoch(std::chrono::system_clock::to_time_t(moment));
  const QString time = local.toString("HH:mm:ss");
  // Short and long dates follow the system's locale. The program's own locale differs from it, since the program writes
  // all numbers with a decimal point.
  switch (format) {
    case MarkerTxt::kShortDate:
      return QLocale::system().toString(local.date(), QLocale::ShortFormat) + ' ' + time;
    case MarkerTxt::kLongDate:
      return QLocale::system().toString(local.date(), QLocale::LongFormat) + ' ' + time;
    case MarkerTxt::kNumericDate:
      return local.toString("yyyy-MM-dd ") + time;
    default:
      return {};
  }
}
