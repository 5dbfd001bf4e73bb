// Length units of the whole program, the user's own among them, and the file that keeps those.
// User-interface thread only.
#pragma once
#include <QObject>
#include <QString>
#include <array>
#include <span>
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

// The table of length units, the current one, and the unit of angles.
class Units : public QObject {
  Q_OBJECT
 public:
  const UnitTable& table() const { return table_; }
  int slot() const { return slot_; }  // of the current unit
  const UnitRecord& current() const { return table_[static_cast<size_t>(slot_)]; }
  AngleUnit angle() const { return angle_; }

  // The only ways to change them. A slot without a unit: nothing happens.
  void put(const UnitTable&, int slot);
  void choose(int slot) { put(table_, slot); }
  void choose_angle(AngleUnit);

 signals:
  // Values read differently now. Whoever changes the number of decimals emits it too.
  void changed();
  void temperature_changed();  // emitted by whoever changes kCelsius

 private:
  UnitTable table_{UnitRecord{.symbol = "px"}};  // astronomy mode loads no units, and counts in pixels
  int slot_ = 0;
  AngleUnit angle_ = kDegrees;
};
Units& units();

int unit_count(const UnitTable& = units().table());
// The built-in units (those of the configuration, else six), then the user's own and both choices from the unit file.
void load_unit_file(std::span<const UnitRecord> configured);
void save_unit_file();

const QString& unit_symbol(const UnitRecord&);            // symbol, else abbr, else name
void append_unit_symbol(QString& text, bool calibrated);  // the current unit's, or that of pixels
void append_area_unit_symbol(QString& text, bool calibrated);

// The file's bytes, for tests and the two functions above.
std::vector<uint8_t> write_units(const UnitTable&, AngleUnit angle_unit, int current_unit);
bool read_units(std::span<const uint8_t>, UnitTable&, AngleUnit& angle_unit,
                int& current_unit);  // false: damaged, table reset
