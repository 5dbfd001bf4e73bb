#include "app/base/magn.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "app/base/record_text.h"
#include "app/base/setting.h"
#include "app/base/user_file.h"
#include "platform/bytes.h"
#include "platform/md5.h"

namespace {

constexpr int kNameUnits = 32;
constexpr size_t kEntryBytes = 104, kFileBytes = kMagnLimit * kEntryBytes + 4 + 16;

// Returns the setting that stores the magnification last used with a camera.
Setting<QString> last_of(const std::string& camera) {
  return {"CameraMagnifications", camera};
}

// Returns the text that last_of() stores for this magnification: the value and the name, since another magnification
// may get the same name later.
QString in_words(const MagnEntry& entry) {
  return QString::number(entry.pixelsPerMetre, 'g', 17) + ' ' + entry.name;
}

}  // namespace

Magnifications& magnifications() {
  static Magnifications magnifications;
  return magnifications;
}

void Magnifications::put(std::vector<MagnEntry> table, int index) {
  if (index < -1 || index >= std::ssize(table) || (index == index_ && table == table_)) return;
  table_ = std::move(table);
  index_ = index;
  if (!camera_.empty()) last_of(camera_).write(current() ? in_words(*current()) : QString());
  emit changed();
}

void Magnifications::put_source(const QString& camera) {
  camera_ = camera.toStdString();
  const QString last = camera_.empty() ? QString() : last_of(camera_).read();
  const auto found = std::ranges::find(table_, last, in_words);
  choose(found == table_.end() ? -1 : static_cast<int>(found - table_.begin()));
}

bool has_magnification(const QString& name) {
  return std::ranges::any_of(magnifications().table(), [&](const MagnEntry& entry) {
    return entry.name.compare(name, Qt::CaseInsensitive) == 0;
  });
}

void add_magnification(const MagnEntry& entry, bool in_use) {
  std::vector<MagnEntry> table = magnifications().table();
  if (table.size() == kMagnLimit) return;
  table.push_back(entry);
  const int index = in_use ? static_cast<int>(table.size()) - 1 : magnifications().index();
  magnifications().put(std::move(table), index);
}

std::vector<uint8_t> magn_write(const std::vector<MagnEntry>& table, int index) {
  platform::ByteWriter out;
  for (size_t i = 0; i < kMagnLimit; ++i) {
    if (i >= table.size()) {
      out.zeros(kEntryBytes);
      continue;
    }
    write_text(out, table[i].name, kNameUnits);
    out.f64(table[i].pixelsPerMetre);
    write_text(out, table[i].symbol, 16);
  }
  out.i32(index);
  const platform::Md5Digest digest = platform::md5(out.data());
  out.bytes(digest);
  return out.take();
}

bool magn_read(std::span<const uint8_t> file, std::vector<MagnEntry>& table, int& index) {
  if (file.size() != kFileBytes) return false;
  const auto digest = platform::md5(file.first(kFileBytes - 16));
  if (!std::ranges::equal(digest, file.last(16))) return false;
  platform::ByteReader in(file);
  std::vector<MagnEntry> found;
  std::vector<int> places;  // for each entry in `found`, its index in the file
  for (int i = 0; i < kMagnLimit; ++i) {
    MagnEntry entry;
    entry.name = read_text(in, kNameUnits);
    entry.pixelsPerMetre = in.f64();
    entry.symbol = read_text(in, 16);
    if (entry.name.isEmpty() || !std::isfinite(entry.pixelsPerMetre) || entry.pixelsPerMetre <= 0) continue;
    found.push_back(entry);
    places.push_back(i);
  }
  const auto place = std::ranges::find(places, in.i32());
  index = place == places.end() ? -1 : static_cast<int>(place - places.begin());
  table = std::move(found);
  return true;
}

void magn_load() {
  std::vector<MagnEntry> table;
  int index = -1;
  read_user_file(".magn", kFileBytes, [&](std::span<const uint8_t> file) { return magn_read(file, table, index); });
  Magnifications& all = magnifications();
  all.put(std::move(table), index);
  QObject::connect(&all, &Magnifications::changed, &all,
                   [&all] { write_user_file(".magn", magn_write(all.table(), all.index())); });
}
