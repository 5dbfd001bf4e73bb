#include "app/base/magn.h"

#include <algorithm>
#include <cmath>

#include "app/base/messages.h"
#include "app/base/shell.h"
#include "app/base/user_file.h"
#include "platform/bytes.h"
#include "platform/file.h"
#include "platform/md5.h"
#include "platform/paths.h"

std::vector<MagnEntry> g_magnifications;
int g_magnification = -1;

namespace {
constexpr size_t kEntryBytes = 104, kFileBytes = kMagnLimit * kEntryBytes + 4 + 16;

std::u16string_view utf16(const QString& text) {
  return {reinterpret_cast<const char16_t*>(text.utf16()), static_cast<size_t>(text.size())};
}
QString until_zero(const std::u16string& units, int most) {
  const QString text = QString::fromStdU16String(units);
  const qsizetype end = text.indexOf(QChar(0));
  return (end < 0 ? text : text.left(end)).left(most);
}
}  // namespace

std::vector<uint8_t> magn_write(const std::vector<MagnEntry>& table, int index) {
  platform::ByteWriter out;
  for (size_t i = 0; i < kMagnLimit; ++i) {
    if (i >= table.size()) {
      out.zeros(kEntryBytes);
      continue;
    }
    out.text16(utf16(table[i].name.left(31)), 32);
    out.f64(table[i].pixelsPerMetre);
    out.text16(utf16(table[i].symbol.left(15)), 16);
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
  std::vector<int> places;  // where each stood
  for (int i = 0; i < kMagnLimit; ++i) {
    MagnEntry entry;
    entry.name = until_zero(in.text16(32), 31);
    entry.pixelsPerMetre = in.f64();
    entry.symbol = until_zero(in.text16(16), 15);
    if (entry.name.isEmpty() || !std::isfinite(entry.pixelsPerMetre) || entry.pixelsPerMetre <= 0) continue;
    found.push_back(entry);
    places.push_back(i);
  }
  const auto place = std::ranges::find(places, in.i32());
  index = place == places.end() ? -1 : static_cast<int>(place - places.begin());
  table = std::move(found);
  return true;
}

bool magn_save() {
  return write_user_file(".magn", magn_write(g_magnifications, g_magnification));
}

void magn_load() {
  read_user_file(".magn", kFileBytes,
                 [](std::span<const uint8_t> file) { return magn_read(file, g_magnifications, g_magnification); });
}

void set_magnification(int index) {
  if (index < -1 || index >= static_cast<int>(g_magnifications.size())) return;
  g_magnification = index;
  magn_save();
  if (!has_shell()) return;
  shell().broadcast(UM_MAGNIFICATION_CHANGED);
  shell().refresh_boxes();
}

void add_magnification(const MagnEntry& entry, bool in_use) {
  if (g_magnifications.size() == kMagnLimit) return;
  g_magnifications.push_back(entry);
  set_magnification(in_use ? static_cast<int>(g_magnifications.size()) - 1 : g_magnification);
}

double magn_calibration_for_size(int num, int den) {
  if (g_magnification < 0 || g_magnification >= static_cast<int>(g_magnifications.size())) return 0;
  const double value = g_magnifications[static_cast<size_t>(g_magnification)].pixelsPerMetre;
  return num && den ? value * den / num : value;
}
