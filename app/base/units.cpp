#include "app/base/units.h"

#include <algorithm>
#include <cmath>

#include "app/base/messages.h"
#include "app/base/shell.h"
#include "app/base/user_file.h"
#include "lintavo/lintavo.h"
#include "platform/bytes.h"
#include "platform/log.h"
#include "platform/md5.h"

UnitTable g_unit_table{UnitRecord{.symbol = "px"}};  // astronomy mode loads no units, and counts in pixels
int g_current_unit = 0;
AngleUnit g_angle_unit = kDegrees;
bool g_layer_blob_loading = false;

namespace {

constexpr char kTag[] = "{064E3698-563A-4457-AB34-2A4B85014F4B}";  // with its zero: 39 bytes
constexpr int kNameUnits = 64, kSymbolUnits = 16;
constexpr unsigned LN_CURRENT_UNIT = 18;

std::span<const uint8_t> tag() {
  return {reinterpret_cast<const uint8_t*>(kTag), sizeof kTag};
}

QString record_text(std::u16string_view units, qsizetype most) {
  const auto end = units.find(u'\0');
  return QString(reinterpret_cast<const QChar*>(units.data()), static_cast<qsizetype>(std::min(end, units.size())))
      .left(most);
}

std::u16string_view utf16(const QString& text) {
  return {reinterpret_cast<const char16_t*>(text.utf16()), static_cast<size_t>(text.size())};
}

UnitRecord built_in(const char* key, const char* symbol, double factor) {
  return {true, true, factor, lintavo_string(key), symbol, symbol};
}

}  // namespace

int unit_count(const UnitTable& table) {
  return static_cast<int>(std::find_if(table.begin(), table.end(), [](const UnitRecord& u) { return !u.used; }) -
                          table.begin());
}

std::vector<uint8_t> write_units(const UnitTable& table, AngleUnit angle_unit, int current_unit) {
  platform::ByteWriter out;
  platform::Md5 sum;
  for (const UnitRecord& unit : table) {
    platform::ByteWriter record;
    record.i32(unit.system);
    record.i32(unit.used);
    record.f64(unit.factor);
    record.text16(utf16(unit.name.left(kNameUnits - 1)), kNameUnits);
    record.text16(utf16(unit.abbr.left(kSymbolUnits - 1)), kSymbolUnits);
    sum.update(record.data());
    out.bytes(tag());
    out.bytes(record.data());
  }
  for (const int choice : {int{angle_unit}, current_unit}) {
    platform::ByteWriter number;
    number.i32(choice);
    sum.update(number.data());
    out.bytes(tag());
    out.bytes(number.data());
  }
  out.bytes(sum.final());
  return out.take();
}

bool read_units(std::span<const uint8_t> file, UnitTable& table, AngleUnit& angle_unit, int& current_unit) {
  platform::ByteReader in(file);
  platform::Md5 sum;
  const auto next = [&](size_t size) -> std::span<const uint8_t> {
    const auto mark = in.bytes(sizeof kTag);
    if (!in.ok() || !std::ranges::equal(mark, tag())) return {};
    const auto data = in.bytes(size);
    sum.update(data);
    return data;
  };
  UnitTable result = table;
  bool ok = true;
  for (int i = 0; i < kUnitSlots && ok; ++i) {
    const auto data = next(176);
    ok = data.size() == 176;
    platform::ByteReader record(data);
    const bool system = record.i32() != 0, used = record.i32() != 0;
    const double factor = record.f64();
    const QString name = record_text(record.text16(kNameUnits), kNameUnits - 1);
    const QString abbr = record_text(record.text16(kSymbolUnits), kSymbolUnits - 1);
    if (!ok || !used || system || !(factor >= 1e-36 && factor <= 1e36) || name.isEmpty()) continue;
    const int slot = unit_count(result);
    if (slot < kUnitSlots) result[slot] = {false, true, factor, name, abbr, abbr};
  }
  int choices[2] = {1, 0};
  for (int& choice : choices) {
    const auto data = ok ? next(4) : std::span<const uint8_t>();
    ok = ok && data.size() == 4;
    choice = platform::ByteReader(data).i32();
  }
  const auto digest = in.bytes(16);
  if (!ok || !in.ok() || !std::ranges::equal(digest, sum.final())) {
    for (UnitRecord& unit : table) {
      if (!unit.system) unit = {};
    }
    angle_unit = kDegrees;
    current_unit = 0;
    return false;
  }
  table = result;
  angle_unit = AngleUnit{std::clamp(choices[0], 0, 2)};
  current_unit = std::clamp(choices[1], 0, unit_count(table) - 1);
  return true;
}

void load_unit_file(std::span<const UnitRecord> configured) {
  g_unit_table = {};
  g_unit_table[0] = built_in("ids_pixel", "px", -1);
  if (configured.empty()) {
    g_unit_table[1] = built_in("ids_m", "m", 1);
    g_unit_table[2] = built_in("ids_cm", "cm", 100);
    g_unit_table[3] = built_in("ids_mm", "mm", 1000);
    g_unit_table[4] = built_in("ids_um", "um", 1000000);
    g_unit_table[5] = built_in("ids_in", "in", 39.37007874015748);
  }
  for (size_t i = 0; i < configured.size() && i + 1 < kUnitSlots; ++i) {
    g_unit_table[i + 1] = configured[i];
    g_unit_table[i + 1].system = g_unit_table[i + 1].used = true;
  }
  read_user_file(".unit", 1 << 20, [](std::span<const uint8_t> file) {
    return read_units(file, g_unit_table, g_angle_unit, g_current_unit);
  });
}

bool save_unit_file() {
  std::string error;
  if (store_user_file(".unit", write_units(g_unit_table, g_angle_unit, g_current_unit), error)) return true;
  platform::log_line(1, "units: " + error);  // at the end of the program nobody is there to read a message
  return false;
}

void set_current_unit(int slot) {
  if (slot < 0 || slot >= unit_count() || slot == g_current_unit) return;
  g_current_unit = slot;
  if (g_layer_blob_loading || !has_shell()) return;
  shell().broadcast(UM_LAYER_NOTIFY, LN_CURRENT_UNIT);
  shell().refresh_boxes();
}

const QString& unit_symbol(const UnitRecord& unit) {
  return !unit.symbol.isEmpty() ? unit.symbol : !unit.abbr.isEmpty() ? unit.abbr : unit.name;
}

void append_unit_symbol(QString& text, bool calibrated) {
  text += unit_symbol(g_unit_table[static_cast<size_t>(calibrated ? g_current_unit : 0)]);
}

void append_area_unit_symbol(QString& text, bool calibrated) {
  append_unit_symbol(text, calibrated);
  text += lintavo_string("ids_square");
}
