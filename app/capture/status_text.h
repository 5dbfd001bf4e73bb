// Makes the texts that the status bar shows for a live or playback window.
#pragma once
#include <QString>
#include <cstdint>

struct RecordingStatus {
  uint32_t elapsed = 0, time_limit = 0;  // times in seconds; a limit of 0 means that there is none
  uint32_t frames = 0, frame_limit = 0, left_out = 0;
  uint64_t file_kib = 0;
  uint64_t free_mib = 0;  // free space on the disk
};
QString recording_text(const RecordingStatus&);
QString batch_recording_text(unsigned number, unsigned count, const RecordingStatus&);
QString batch_waiting_text(unsigned done, unsigned count, uint32_t waited, uint32_t interval, uint64_t free_mib);

// `total` is 0 if the number of images isn't limited.
QString auto_capture_text(unsigned saved, unsigned total, unsigned left_out);

// `elapsed` and `exposure` are in tenths of a second. `fields` is the number of exposures in a frame.
QString exposure_text(uint32_t elapsed, uint32_t exposure, uint32_t fields);
int exposure_percent(uint32_t elapsed, uint32_t exposure, uint32_t fields);

QString playback_text(int64_t position, int64_t duration);  // both times are in units of 100 ns
QString temperature_text(int tenths, bool celsius);         // `tenths` is in tenths of a degree Celsius
