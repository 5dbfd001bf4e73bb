#include "app/capture/status_text.h"

#include <QStringList>
#include <algorithm>

#include "lintavo/lintavo.h"

namespace {

enum class Clock { Seconds, Minutes, Hours };  // forms of a time, such as "12", "00:12" and "00:00:12"

QString clock_text(uint32_t seconds, Clock form) {
  switch (form) {
    case Clock::Seconds:
      return format_text("%02u", seconds);
    case Clock::Minutes:
      return format_text("%02u:%02u", seconds / 60, seconds % 60);
    default:
      return format_text("%02u:%02u:%02u", seconds / 3600, seconds / 60 % 60, seconds % 60);
  }
}

QString time_text(uint32_t elapsed, uint32_t limit) {
  const uint32_t longest = std::max(elapsed, limit);
  const Clock form = longest >= 3600 ? Clock::Hours : !limit || longest > 59 ? Clock::Minutes : Clock::Seconds;
  const QString now = clock_text(elapsed, form);
  return limit ? now + '/' + clock_text(limit, form) : now;
}

QString labelled(const char* key, const QString& value) {
  return lintavo_string(key) + '=' + value;
}

QString free_text(uint64_t mib) {
  return labelled("ids_free", format_text("%.1fG", static_cast<double>(mib) / 1024));
}

QStringList recording_parts(const RecordingStatus& s, bool always_frames) {
  QStringList parts{labelled("ids_time", time_text(s.elapsed, s.time_limit))};
  if (s.frame_limit) {
    parts += labelled("ids_frame", format_text("%u/%u", s.frames, s.frame_limit));
  } else if (s.frames || s.time_limit || always_frames) {
    parts += labelled("ids_frame", format_text("%u", s.frames));
  }
  if (s.left_out) parts += labelled("ids_leftout", QString::number(s.left_out));
  parts += labelled("ids_file", format_text("%.1fM", static_cast<double>(s.file_kib) / 1024));
  parts += free_text(s.free_mib);
  return parts;
}

QString batch_prefix(unsigned number, unsigned count) {
  return format_text("%s: %u/%u", lintavo_string("ids_batchrecord"), number, count);
}

}  // namespace

QString recording_text(const RecordingStatus& status) {
  return lintavo_string("ids_preferences_record") + ": " + recording_parts(status, false).join("; ");
}

QString batch_recording_text(unsigned number, unsigned count, const RecordingStatus& status) {
  return (QStringList{batch_prefix(number, count)} + recording_parts(status, true)).join("; ");
}

QString batch_waiting_text(unsigned done, unsigned count, uint32_t waited, uint32_t interval, uint64_t free_mib) {
  const Clock form = interval < 60 ? Clock::Seconds : Clock::Minutes;
  const QString time = clock_text(std::min(waited, interval), form) + '/' + clock_text(interval, form);
  return QStringList{batch_prefix(done, count), labelled("ids_time", time), free_text(free_mib)}.join("; ");
}

QString auto_capture_text(unsigned saved, unsigned total, unsigned left_out) {
  const QString name = lintavo_string("ids_autocapture");
  const QString text = total ? format_text("%s: %u/%u", name, saved, total) : format_text("%s: %u", name, saved);
  return left_out ? text + "; " + labelled("ids_leftout", QString::number(left_out)) : text;
}

QString exposure_text(uint32_t elapsed, uint32_t exposure, uint32_t fields) {
  const Clock form = exposure / 10 < 60 ? Clock::Seconds : exposure / 10 < 3600 ? Clock::Minutes : Clock::Hours;
  const auto text = [&](uint32_t tenths) { return format_text("%s.%u", clock_text(tenths / 10, form), tenths % 10); };
  const QString now = text(std::min(elapsed, exposure));
  const QString whole =
      fields == 1 ? text(exposure) : format_text("(%s %s %u)", text(exposure), lintavo_string("ids_mul"), fields);
  return format_text("%s: %s / %s", lintavo_string("ids_exposure"), now, whole);
}

int exposure_percent(uint32_t elapsed, uint32_t exposure, uint32_t fields) {
  const uint64_t whole = uint64_t{exposure} * fields;
  return whole ? static_cast<int>(uint64_t{std::min(elapsed, exposure)} * 100 / whole) : 0;
}

QString playback_text(int64_t position, int64_t duration) {
  const auto text = [](int64_t at) {
    const int64_t seconds = at / 10'000'000;
    return format_text("%d:%02d:%02d", seconds / 3600, seconds / 60 % 60, seconds % 60);
  };
  return text(position) + '/' + text(duration);
}

QString temperature_text(int tenths, bool celsius) {
  return celsius ? format_text("%.1f%s", tenths / 10.0, lintavo_string("ids_ucelsius"))
                 : format_text("%.1f%s", tenths / 10.0 * 1.8 + 32, lintavo_string("ids_ufahrenheit"));
}
