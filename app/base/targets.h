// Astronomical targets that images and folders are named after. User-interface thread only.
#pragma once
#include <QStringList>
#include <cstdint>
#include <span>
#include <vector>

constexpr int kLongestTarget = 255;  // characters
constexpr uint64_t kLargestTargetFile = 64 << 20;

std::vector<uint8_t> tgt_write(const QStringList&);
bool tgt_read(std::span<const uint8_t> file, QStringList&);  // false: damaged, the list stays as it was

void load_targets();
// Keeps the list in the user's file. A current target that is no longer listed becomes "NA". An equal list: nothing.
void apply_target_list(const QStringList&);
void set_target(const QString&);  // "NA": none
