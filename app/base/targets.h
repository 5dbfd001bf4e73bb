// Astronomical targets that images and folders are named after. For the main thread only.
#pragma once
#include <QDateTime>
#include <QStringList>
#include <cstdint>
#include <span>
#include <vector>

constexpr int kLongestTarget = 255;  // greatest length of a target's name, in characters
constexpr uint64_t kLargestTargetFile = 64 << 20;

std::vector<uint8_t> tgt_write(const QStringList&);
// Returns false if the file is damaged; then the list doesn't change.
bool tgt_read(std::span<const uint8_t> file, QStringList&);

void load_targets();
void apply_target_list(const QStringList&);  // stores a new list of targets in app().targets and in the user's file
void set_target(const QString&);
void set_image_type(const QString&);

// The target and the frame type that the user has chosen. A frame gets the choice that was valid when its exposure
// began.
struct Aim {
  QString target;      // empty if there is no target, or if it is no longer listed
  QString image_type;  // such as "Light Frame"; the files' metadata contain it
};
Aim aim_at(const QDateTime&);  // returns the choice that was valid at that time
Aim present_aim();
