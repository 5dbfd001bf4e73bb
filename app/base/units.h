// Length units of the whole program, the user's own among them, and the file that keeps those.
// User-interface thread only.
#pragma once
#include <QString>
#include <array>
#include <span>
#include <string>
#include <vector>

struct UnitRecord {
  bool system = false;  // built in: can't be deleted, never taken from the unit file
  bool used = false;
  double factor = -1;    // how many of this unit make one metre; -1 for pixels
  QString name;          // 63 characters at most
  QString symbol, abbr;  // 15 each; the file keeps abbr
  bool operator==(const UnitRecord&) const = default;
};

enum AngleUnit : int { kRadians, kDegrees, kMultiplesOfPi };  // stored

constexpr int kUnitSlots = 12;
using UnitTable = std::array<UnitRecord, kUnitSlots>;  // slot 0 is pixels; used slots are contiguous
extern UnitTable g_unit_table;
extern int g_current_unit;
extern AngleUnit g_angle_unit;
extern bool g_layer_blob_loading;  // stored layers are being read: no notification about units meanwhile

int unit_count(const UnitTable& = g_unit_table);
// The built-in units (those of the configuration, else six), then the user's own and both choices from the unit file.
void load_unit_file(std::span<const UnitRecord> configured);
bool save_unit_file();
void set_current_unit(int slot);  // broadcasts code 18 (LN_CURRENT_UNIT); out of range: nothing

const QString& unit_symbol(const UnitRecord&);            // symbol, else abbr, else name
void append_unit_symbol(QString& text, bool calibrated);  // the current unit's, or that of pixels
void append_area_unit_symbol(QString& text, bool calibrated);

// The file's bytes, for tests and the two functions above.
std::vector<uint8_t> write_units(const UnitTable&, AngleUnit angle_unit, int current_unit);
bool read_units(std::span<const uint8_t>, UnitTable&, AngleUnit& angle_unit,
                int& current_unit);  // false: damaged, table reset
