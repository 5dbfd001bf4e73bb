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
void apply_target_list(const QStringList&);  // keeps it in the user's file; an equal list: nothing
QString current_target();                    // empty: none, or it is no longer listed
void set_target(const QString&);
