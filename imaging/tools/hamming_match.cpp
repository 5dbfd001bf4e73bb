#include "imaging/tools/hamming_match.h"

#include <algorithm>
#include <cstring>
#include <mutex>
#include <opencv2/core.hpp>

#include "imaging/tools/opencv_run.h"

namespace {

// Number of descriptors that are compared at a time: this many fit into the processor's inner cache.
constexpr int kBlock = 512;
constexpr int kWords = 8;
// A key has distance and index in one number, so the least key is that of the nearest descriptor, or of the first one
// if several are equally near.
constexpr int kIndexBits = 22;
constexpr uint32_t kNone = 1023u << kIndexBits;  // this key and all larger ones mean that there is no descriptor

using Descriptor = uint64_t[kWords];
struct Block {
  alignas(64) uint64_t words[kWords][kBlock];
  int count;
};

// For each descriptor, the nearest and the second nearest one in the other image, as keys: distance and index in one
// number.
struct Best {
  explicit Best(size_t n) : first(n, kNone), second(n, kNone) {}
  void add(size_t i, uint32_t key) {
    second[i] = std::min(second[i], std::max(first[i], key));
    first[i] = std::min(first[i], key);
  }
  std::vector<uint32_t> first, second;
};

// Compares descriptors `from` to `to` - 1 with those of a block, in both directions, and updates `forward` and
// `backward`. `start` is the number of the block's first descriptor.
template <int kUsed>
[[gnu::always_inline]] inline void compare_block(const Descriptor* descriptors, size_t from, size_t to,
                                                 const Block& block, uint32_t start, Best& forward, Best& backward) {
  using Lanes [[gnu::vector_size(64)]] = uint32_t;
  const auto keep = [](const Lanes& key, Lanes& first, Lanes& second) __attribute__((always_inline)) {
    const Lanes larger = first > key ? first : key;
    second = second < larger ? second : larger;
    first = first < key ? first : key;
  };
  alignas(64) uint32_t distances[kBlock], back[2][kBlock];
  memcpy(back[0], backward.first.data() + start, sizeof back[0]);
  memcpy(back[1], backward.second.data() + start, sizeof back[1]);
  for (size_t d = from; d < to; ++d) {
    for (int i = 0; i < kBlock; ++i) {
      uint64_t sum = 0;
      for (int w = 0; w < kUsed; ++w)
        sum += static_cast<uint64_t>(__builtin_popcountll(descriptors[d][w] ^ block.words[w][i]));
      distances[i] = static_cast<uint32_t>(sum) << kIndexBits;
    }
    for (int i = block.count; i < kBlock; ++i) distances[i] = kNone;
    Lanes first = Lanes{} + kNone, second = first;
    Lanes place = {0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15};
    place += start;
    for (int i = 0; i < kBlock; i += 16, place += 16) {
      const Lanes distance = *reinterpret_cast<const Lanes*>(distances + i);
      keep(distance + place, first, second);
      keep(distance + static_cast<uint32_t>(d), *reinterpret_cast<Lanes*>(back[0] + i),
           *reinterpret_cast<Lanes*>(back[1] + i));
    }
    for (int i = 0; i < 16; ++i) {
      forward.add(d, first[i]);
      forward.add(d, second[i]);
    }
  }
  memcpy(backward.first.data() + start, back[0], sizeof back[0]);
  memcpy(backward.second.data() + start, back[1], sizeof back[1]);
}

// The comparison is compiled once for each way in which processors can count bits.
using Compare = void(const Descriptor*, size_t, size_t, const Block&, uint32_t, Best&, Best&);
#define COMPARE(NAME, ATTRIBUTE)                                                                                 \
  template <int kUsed>                                                                                           \
  ATTRIBUTE void NAME(const Descriptor* descriptors, size_t from, size_t to, const Block& block, uint32_t start, \
                      Best& forward, Best& backward) {                                                           \
    compare_block<kUsed>(descriptors, from, to, block, start, forward, backward);                                \
  }
COMPARE(compare_any, )
#ifdef __x86_64__
COMPARE(compare_popcnt, __attribute__((target("popcnt,avx2"))))
COMPARE(compare_wide, __attribute__((target("popcnt,avx2,avx512f,avx512bw,avx512vl,avx512vpopcntdq"))))
#endif

template <int kUsed>
Compare* best_compare() {
#ifdef __x86_64__
  if (__builtin_cpu_supports("avx512vpopcntdq") && __builtin_cpu_supports("avx512bw") &&
      __builtin_cpu_supports("avx512vl"))
    return compare_wide<kUsed>;
  if (__builtin_cpu_supports("avx2")) return compare_popcnt<kUsed>;
#endif
  return compare_any<kUsed>;
}

void copy_descriptor(const cv::Mat& m, int row, Descriptor& to) {
  memset(to, 0, sizeof to);
  memcpy(to, m.ptr(row), static_cast<size_t>(m.cols));
}

std::vector<NearestTwo> unpack(const Best& best, int count) {
  std::vector<NearestTwo> result(static_cast<size_t>(count));
  for (size_t i = 0; i < result.size(); ++i) {
    const uint32_t keys[2] = {best.first[i], best.second[i]};
    for (int k = 0; k < 2; ++k) {
      if (keys[k] >= kNone) continue;
      result[i].index[k] = static_cast<int32_t>(keys[k] & ((1u << kIndexBits) - 1));
      result[i].distance[k] = static_cast<int32_t>(keys[k] >> kIndexBits);
    }
  }
  return result;
}

}  // namespace

void match_both_ways(const cv::Mat& descriptors, const cv::Mat& others, std::vector<NearestTwo>& forward,
                     std::vector<NearestTwo>& backward) {
  for (const cv::Mat* m : {&descriptors, &others})
    CV_Assert(m->empty() || (m->type() == CV_8U && m->cols <= kWords * 8 && m->rows <= 1 << kIndexBits));

  const auto count = static_cast<size_t>(descriptors.rows);
  std::vector<std::array<uint64_t, kWords>> packed(count);
  auto* const rows = reinterpret_cast<Descriptor*>(packed.data());
  for (int i = 0; i < descriptors.rows; ++i) copy_descriptor(descriptors, i, rows[i]);
  std::vector<Block> blocks(static_cast<size_t>((others.rows + kBlock - 1) / kBlock));
  for (int i = 0; i < others.rows; ++i) {
    Block& block = blocks[static_cast<size_t>(i / kBlock)];
    block.count = i % kBlock + 1;
    Descriptor one;
    copy_descriptor(others, i, one);
    for (int w = 0; w < kWords; ++w) block.words[w][i % kBlock] = one[w];
  }

  static Compare* const compare_long = best_compare<kWords>();
  static Compare* const compare_short = best_compare<kWords / 2>();
  Compare* const compare = std::max(descriptors.cols, others.cols) > kWords * 4 ? compare_long : compare_short;
  constexpr size_t kPart = 512;
  Best ahead(count), back(blocks.size() * kBlock);
  std::mutex lock;
  cv::parallel_for_(cv::Range(0, static_cast<int>((count + kPart - 1) / kPart)), [&](const cv::Range& parts) {
    const size_t first = static_cast<size_t>(parts.start) * kPart;
    const size_t last = std::min(count, static_cast<size_t>(parts.end) * kPart);
    Best own(back.first.size());
    for (size_t b = 0; b < blocks.size(); ++b) {
      stop_if_cancelled();
      compare(rows, first, last, blocks[b], static_cast<uint32_t>(b * kBlock), ahead, own);
    }
    const std::lock_guard hold(lock);
    for (size_t i = 0; i < own.first.size(); ++i) {
      back.add(i, own.first[i]);
      back.add(i, own.second[i]);
    }
  });
  forward = unpack(ahead, descriptors.rows);
  backward = unpack(back, others.rows);
}
