#include "app/base/units.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "app/base/record_text.h"
#include "app/base/user_file.h"
#include "lintavo/lintavo.h"
#include "platform/bytes.h"
#include "platform/md5.h"

namespace {

// Stands before each record of the unit file, with its terminating zero.
constexpr char kTag[] = "{064E3698-563A-4457-AB34-2A4B85014F4B}";
constexpr int kNameUnits = 64, kSymbolUnits = 16;

std::span<const uint8_t> tag() {
  return {reinterpret_cast<const uint8_t*>(kTag), sizeof kTag};
}

UnitRecord built_in(const char* key, const char* symbol, double factor) {
  return {true, true, factor, lintavo_string(key), symbol, symbol};
}

}  // namespace

Units& units() {
  static Units units;
  return units;
}

void Units::put(const UnitTable& table, int slot) {
  if (slot < 0 || (slot > 0 && slot >= unit_count(table)) || (slot == slot_ && table == table_)) return;
  table_ = table;
  slot_ = slot;
  emit changed();
}

void Units::choose_angle(AngleUnit angle) {
  if (std::exchange(angle_, angle) != angle) emit changed();
}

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
    write_text(record, unit.name, kNameUnits);
    write_text(record, unit.abbr, kSymbolUnits);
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
    const QString name = read_text(record, kNameUnits);
    const QString abbr = read_text(record, kSymbolUnits);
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
  UnitTable table;
  table[0] = built_in("ids_pixel", "px", -1);
  if (configured.empty()) {
    table[1] = built_in("ids_m", "m", 1);
    table[2] = built_in("ids_cm", "cm", 100);
    table[3] = built_in("ids_mm", "mm", 1000);
    table[4] = built_in("ids_um", "um", 1000000);
    table[5] = built_in("ids_in", "in", 39.37007874015748);
  }
  for (size_t i = 0; i < configured.size() && i + 1 < kUnitSlots; ++i) {
    table[i + 1] = configured[i];
    table[i + 1].system = table[i + 1].used = true;
  }
  AngleUnit angle = kDegrees;
  int slot = 0;
  read_user_file(".unit", 1 << 20, [&](std::span<const uint8_t> file) { return read_units(file, table, angle, slot); });
  units().choose_angle(angle);
  units().put(table, slot);
}

void save_unit_file() {
  write_user_file(".unit", write_units(units().table(), units().angle(), units().slot()));
}

const QString& unit_symbol(const UnitRecord& unit) {
  return !unit.symbol.isEmpty() ? unit.symbol : !unit.abbr.isEmpty() ? unit.abbr : unit.name;
}

void append_unit_symbol(QString& text, bool calibrated) {
  text += unit_symbol(calibrated ? units().current() : units().table()[0]);
}

void append_area_unit_symbol(QString& text, bool calibrated) {
  append_unit_symbol(text, calibrated);
  text += lintavo_string("ids_square");
}
