#include "netcam/core/stream_picture.h"

#include <algorithm>
#include <cstring>

#include "camera/dark_field_engine.h"

namespace quorlan {

bool PictureConverter::reserve(size_t bytes) {
  if (bytes > reserved_) {
    rows_ = platform::big_block(bytes);
    reserved_ = rows_ ? bytes : 0;
  }
  return rows_ != nullptr;
}

bool PictureConverter::convert(const AVFrame& frame, const PictureSettings& settings, IDfcBaseImpl* dark,
                               uint8_t* out) {
  const int width = frame.width, height = frame.height;
  const auto pitch = static_cast<ptrdiff_t>(dib_pitch(width));
  const size_t bytes = static_cast<size_t>(width) * 3;
  // `first` is where row 0 of the picture is written, and `step` is the distance from each row to the next one, in
  // bytes.
  uint8_t* const first = settings.top_down ? out : out + pitch * (height - 1);
  const ptrdiff_t step = settings.top_down ? pitch : -pitch;
  const RowFunction change = row_function(settings);
  const auto finish = [&](const uint8_t* rows, ptrdiff_t rows_pitch, int from, int end) {
    for (int y = from; y < end; ++y) {
      uint8_t* const row = first + y * step;
      change(row, rows + y * rows_pitch, width);
      std::fill(row + bytes, row + pitch, uint8_t{0});
    }
  };

  const bool dark_work = dark && dark->wants(3, width, height);
  if (frame.format == AV_PIX_FMT_BGR24 && !dark_work) {
    finish(frame.data[0], frame.linesize[0], 0, height);
    return true;
  }
  const ptrdiff_t room = media::BgrConverter::room(width);
  if (room == pitch && !dark_work && !settings.mirror) {
    return to_bgr_.convert(frame, first, step, [&](int from, int end) {
      if (settings.any()) finish(first, step, from, end);
    });
  }
  if (!reserve(static_cast<size_t>(room) * height)) return false;
  uint8_t* const rows = rows_.get();
  if (!dark_work) {
    return to_bgr_.convert(frame, rows, room, [&](int from, int end) { finish(rows, room, from, end); });
  }
  // The dark-field correction changes the rows in place, and expects them `pitch` bytes apart. They fit into rows_,
  // since `pitch` is never larger than `room`.
  const uint8_t* source = frame.data[0];
  ptrdiff_t source_pitch = frame.linesize[0];
  if (frame.format != AV_PIX_FMT_BGR24) {
    if (!to_bgr_.convert(frame, rows, room)) return false;
    source = rows;
    source_pitch = room;
  }
  for (int y = 0; y < height; ++y) memmove(rows + y * pitch, source + y * source_pitch, bytes);
  dark->frame(rows, 3, width, height);
  finish(rows, pitch, 0, height);
  return true;
}

}  // namespace quorlan
