#include "platform/bzip2.h"

#include <bzlib.h>

#include <algorithm>

namespace platform {

bool unpack_bzip2_into(std::span<const uint8_t> packed, std::span<uint8_t> out) {
  bz_stream s{};
  if (BZ2_bzDecompressInit(&s, 0, 0) != BZ_OK) return false;
  size_t made = 0, taken = 0;
  int code = BZ_OK;
  while (code == BZ_OK) {
    if (s.avail_in == 0) {
      const size_t n = std::min<size_t>(packed.size() - taken, 1u << 30);
      s.next_in = reinterpret_cast<char*>(const_cast<uint8_t*>(packed.data() + taken));
      s.avail_in = static_cast<unsigned>(n);
      taken += n;
    }
    if (made == out.size()) {
      // The output is full, but the end mark of the stream may still follow. If another byte of data comes instead, the
      // stream is too long.
      char more;
      s.next_out = &more;
      s.avail_out = 1;
      do code = BZ2_bzDecompress(&s);
      while (code == BZ_OK && s.avail_out == 1 && s.avail_in > 0);
      if (s.avail_out == 0 || code != BZ_STREAM_END) code = BZ_DATA_ERROR;
      break;
    }
    const unsigned chunk = static_cast<unsigned>(std::min<size_t>(out.size() - made, 1u << 30));
    s.next_out = reinterpret_cast<char*>(out.data() + made);
    s.avail_out = chunk;
    const unsigned before = s.avail_in;
    code = BZ2_bzDecompress(&s);
    made += chunk - s.avail_out;
    if (code == BZ_OK && s.avail_out == chunk && s.avail_in == before) break;  // the stream ends before its end mark
    if (code == BZ_OK && s.avail_in == 0 && taken == packed.size() && s.avail_out > 0) break;
  }
  const bool whole = code == BZ_STREAM_END && s.avail_in == 0 && taken == packed.size();
  BZ2_bzDecompressEnd(&s);
  return whole && made == out.size();
}

std::vector<uint8_t> pack_bzip2(std::span<const uint8_t> data, int level) {
  std::vector<uint8_t> out(data.size() + data.size() / 100 + 600);
  bz_stream s{};
  if (BZ2_bzCompressInit(&s, level, 0, 0) != BZ_OK) return {};
  size_t taken = 0, made = 0;
  int code;
  do {
    const size_t in = std::min<size_t>(data.size() - taken, 1u << 30);
    const size_t room = std::min<size_t>(out.size() - made, 1u << 30);
    s.next_in = reinterpret_cast<char*>(const_cast<uint8_t*>(data.data() + taken));
    s.avail_in = static_cast<unsigned>(in);
    s.next_out = reinterpret_cast<char*>(out.data() + made);
    s.avail_out = static_cast<unsigned>(room);
    code = BZ2_bzCompress(&s, taken + in == data.size() ? BZ_FINISH : BZ_RUN);
    taken += in - s.avail_in;
    made += room - s.avail_out;
  } while (code == BZ_RUN_OK || code == BZ_FINISH_OK);
  BZ2_bzCompressEnd(&s);
  if (code != BZ_STREAM_END) return {};
  out.resize(made);
  return out;
}

}  // namespace platform
