#include "camlib/isp/frame_tables.h"

#include <utility>

namespace {

template <class T>
std::vector<T> narrow(const IspTable& t) {
  return {t.begin(), t.end()};
}

}  // namespace

template <class S>
void FrameTables<S>::make(TableInputs& wanted) {
  if (made_ && wanted == in) return;
  made_ = false;
  std::swap(in, wanted);
  const int depth = p_.depth, max = p_.max;
  const IspTable all_tone = tone_table(depth, in.contrast, in.brightness, in.gamma);
  IspTable all_last;
  if (in.negative || in.to_bytes) {
    all_last.resize(static_cast<size_t>(max) + 1);
    for (int i = 0; i <= max; ++i) {
      all_last[static_cast<size_t>(i)] =
          static_cast<uint16_t>((in.negative ? max - i : i) >> (in.to_bytes ? depth - 8 : 0));
    }
  }
  for (size_t c = 0; c < (p_.params.color ? 3 : 1); ++c) {
    const int channel = p_.params.color ? 2 - static_cast<int>(c) : 0;
    IspTable own_raw = black_table(depth, in.black[static_cast<size_t>(channel)]);
    if (p_.params.color) own_raw = join_tables(own_raw, wb_table(depth, {in.gains}, channel));
    own_raw = join_tables(own_raw, in.linear);

    const size_t pair = in.grey ? 3 : c;
    IspTable own_tone = all_tone, own_levels, own_last = all_last;
    if (in.only_grey) own_tone = join_tables(std::exchange(own_raw, {}), own_tone);
    if (in.low[pair] != 0 || in.high[pair] != 255) own_levels = level_table(depth, in.low[pair], in.high[pair]);
    own_levels = join_tables(own_levels, in.curve);
    // If no histogram is taken between two tables, they are joined into one.
    if (!in.between) own_levels = join_tables(std::exchange(own_tone, {}), own_levels);
    const bool only_shift = !in.negative && (in.after || own_levels.empty());
    if (!in.after) own_last = join_tables(std::exchange(own_levels, {}), own_last);
    raw[c] = narrow<S>(own_raw);
    tone[c] = narrow<S>(own_tone);
    levels[c] = narrow<S>(own_levels);
    if (in.to_bytes) {
      bytes[c] = only_shift ? std::vector<uint8_t>{} : narrow<uint8_t>(own_last);
    } else {
      last[c] = narrow<S>(own_last);
    }
  }
  made_ = true;
}

template class FrameTables<uint8_t>;
template class FrameTables<uint16_t>;
