// Named magnifications, each with the image pixels that make a metre. User-interface thread only.
#pragma once
#include <QString>
#include <cstdint>
#include <span>
#include <string>
#include <vector>

struct MagnEntry {
  QString name;  // 31 characters at most
  double pixelsPerMetre = 0;
  QString symbol;  // of the unit in which it was entered; 15
  bool operator==(const MagnEntry&) const = default;
};

constexpr int kMagnLimit = 1024;
extern std::vector<MagnEntry> g_magnifications;
extern int g_magnification;  // the current one, -1: none

std::vector<uint8_t> magn_write(const std::vector<MagnEntry>&, int index);
// false: another size or digest; table and index stay as they were. Entries without a name or a usable value are left
// out, the index follows its entry.
bool magn_read(std::span<const uint8_t> file, std::vector<MagnEntry>&, int& index);

bool magn_save();                   // the per-user file
void magn_load();                   // a damaged file is set aside and told
void set_magnification(int index);  // stores the choice and tells all windows
// in_use: it was measured on the live picture, so it is that of the objective in use, and chosen.
void add_magnification(const MagnEntry&, bool in_use);
// Pixels per metre of the current magnification x den / num when both are not 0; 0 without one.
double magn_calibration_for_size(int num, int den);
