#include <vector>

#include "imaging/bitmap/engine.h"
#include "imaging/bitmap/pixels.h"
#include "platform/row_function.h"

using namespace bitmap;

namespace {

struct Erosion {
  static constexpr uint8_t kNone = 255;  // the value of positions outside the image
  uint8_t operator()(uint8_t a, uint8_t b) const { return std::min(a, b); }
};
struct Dilation {
  static constexpr uint8_t kNone = 0;
  uint8_t operator()(uint8_t a, uint8_t b) const { return std::max(a, b); }
};

template <class Best>
ROW_FUNCTION void join_row(const uint8_t* a, const uint8_t* b, int count, uint8_t* __restrict out) {
  for (int i = 0; i < count; ++i) out[i] = Best()(a[i], b[i]);
}
template <class Best>
ROW_FUNCTION void join_three(const uint8_t* a, const uint8_t* b, const uint8_t* c, int count, uint8_t* __restrict out) {
  for (int i = 0; i < count; ++i) out[i] = Best()(Best()(out[i], a[i]), Best()(b[i], c[i]));
}
// Gives pixels whose result is kNone their old value back. This matters only for structuring elements that don't
// contain their anchor. All others compare the old value, too, so their result is kNone only if the old value was
// kNone.
template <class Best>
ROW_FUNCTION void keep_row(const uint8_t* old, int count, uint8_t* __restrict out) {
  for (int i = 0; i < count; ++i) out[i] = out[i] == Best::kNone ? old[i] : out[i];
}

// A structuring element as runs, which are points side by side in one row. The best value of a run (the least for
// erosion, the greatest for dilation) is made from those of two shorter runs that overlap. It is worked out once, and
// used for all rows of the result that need it: a disc of 97 points costs 17 comparisons.
struct Element {
  struct Run {
    int x, y, slot;
  };
  // Slot 0 has a row's pixels, and each other slot the best values of runs of one length. steps[i] tells how to make
  // slot i + 1: from the slot `from`, and from that slot shifted by `shift` pixels.
  struct Step {
    int from, shift, length;
  };
  std::vector<Run> runs;
  std::vector<Step> steps;
  int left = 0, right = 0, lower = 0, upper = 0;  // how far the element reaches from its anchor

  explicit Element(std::vector<Point32> points) {
    std::sort(points.begin(), points.end(), [](Point32 a, Point32 b) { return a.y != b.y ? a.y < b.y : a.x < b.x; });
    std::vector<int> lengths;
    for (size_t i = 0; i < points.size(); ++i) {
      const Point32 p = points[i];
      left = std::max(left, -p.x), right = std::max(right, p.x);
      lower = std::max(lower, -p.y), upper = std::max(upper, p.y);
      if (i > 0 && points[i - 1] == Point32{p.x - 1, p.y}) {
        ++lengths.back();
      } else {
        runs.push_back({p.x, p.y, 0});
        lengths.push_back(1);
      }
    }
    std::vector<int> wanted = lengths, made{1};
    std::sort(wanted.begin(), wanted.end());
    for (const int length : wanted) {
      while (made.back() < length) {
        const int longer = std::min(length, 2 * made.back());
        steps.push_back({static_cast<int>(made.size()) - 1, longer - made.back(), longer});
        made.push_back(longer);
      }
    }
    for (size_t i = 0; i < runs.size(); ++i)
      runs[i].slot = static_cast<int>(std::find(made.begin(), made.end(), lengths[i]) - made.begin());
  }
};

// Erodes or dilates an image. Works on pieces of rows, so that all that a row of the result needs stays in the
// processor's cache.
template <class Best>
void morph(const DibView& in, const DibEdit& out, const Element& element) {
  constexpr int kPiece = 768;
  const int pixel = in.bits / 8, width = in.width * pixel;
  const int left = element.left * pixel, right = element.right * pixel;
  const int room = left + kPiece + right, slots = static_cast<int>(element.steps.size()) + 1;
  const int kept = element.lower + 1 + element.upper;  // number of rows that the element covers
  platform::for_rows(in.height, 4 * kept, [&](int first, int last) {
    std::vector<uint8_t> memory(static_cast<size_t>(room) * static_cast<size_t>(slots * kept));
    const auto slot = [&](int y, int i) {
      return memory.data() + static_cast<size_t>(room) * static_cast<size_t>((y + element.lower) % kept * slots + i);
    };
    std::vector<const uint8_t*> found;
    for (int start = 0; start < width && !platform::cancelled(); start += kPiece) {
      const int count = std::min(kPiece, width - start);
      // Of each row, the piece needs the bytes `from` to `to` - 1. They are limited to those that the row has.
      const int from = std::max(0, start - left), to = std::min(width, start + count + right);
      int ready = std::max(0, first - element.lower);
      for (int y = first; y < last; ++y) {
        for (; ready <= std::min(in.height - 1, y + element.upper); ++ready) {
          uint8_t* row = slot(ready, 0);
          memset(row, Best::kNone, static_cast<size_t>(room));
          memcpy(row + (from - start + left), in.row(ready) + from, static_cast<size_t>(to - from));
          for (int i = 0; i + 1 < slots; ++i) {
            const Element::Step& step = element.steps[static_cast<size_t>(i)];
            const uint8_t* shorter = slot(ready, step.from);
            join_row<Best>(shorter, shorter + step.shift * pixel, left + count + right - (step.length - 1) * pixel,
                           slot(ready, i + 1));
          }
        }
        found.clear();
        for (const Element::Run& run : element.runs)
          if (y + run.y >= 0 && y + run.y < in.height)
            found.push_back(slot(y + run.y, run.slot) + left + run.x * pixel);
        uint8_t* result = out.row(y) + start;
        if (found.empty()) {
          memcpy(result, in.row(y) + start, static_cast<size_t>(count));
          continue;
        }
        while (found.size() % 3 != 1) found.push_back(found.back());
        memcpy(result, found[0], static_cast<size_t>(count));
        for (size_t i = 1; i < found.size(); i += 3)
          join_three<Best>(found[i], found[i + 1], found[i + 2], count, result);
        keep_row<Best>(in.row(y) + start, count, result);
      }
    }
  });
}

template <class Best>
Result run(PackedDib& image, const DibKernel& kernel, int passes, bool reflected = false) {
  if (depth_of(image) < 8 || !dib_kernel_valid(kernel)) return Result::Failed;
  std::vector<Point32> points = kernel.points;
  if (reflected)
    for (Point32& point : points) point = {-point.x, -point.y};
  const Element element(std::move(points));
  return run_passes(image, passes, [&](const DibView& in, const DibEdit& out) { morph<Best>(in, out, element); });
}

Result run_both(PackedDib& image, const DibKernel& element, int passes, decltype(dib_erode) first,
                decltype(dib_erode) second) {
  PackedDib result = image;
  Result done = first(result, element, passes);
  if (done == Result::Done) done = second(result, element, passes);
  if (done == Result::Done) image = std::move(result);
  return done;
}

ROW_FUNCTION void subtract_row(const uint8_t* other, int count, uint8_t* row) {
  for (int i = 0; i < count; ++i) row[i] = static_cast<uint8_t>(row[i] > other[i] ? row[i] - other[i] : 0);
}

}  // namespace

Result dib_erode(PackedDib& image, const DibKernel& element, int passes) {
  return run<Erosion>(image, element, passes);
}
Result dib_dilate(PackedDib& image, const DibKernel& element, int passes) {
  return run<Dilation>(image, element, passes);
}
Result dib_open(PackedDib& image, const DibKernel& element, int passes) {
  return run_both(image, element, passes, dib_erode, dib_dilate);
}
Result dib_close(PackedDib& image, const DibKernel& element, int passes) {
  return run_both(image, element, passes, dib_dilate, dib_erode);
}

// Gives each pixel its value after a dilation minus its value after an erosion. The dilation uses the mirrored element.
Result dib_morph_gradient8(PackedDib& image, const DibKernel& element) {
  if (depth_of(image) != 8) return Result::Failed;
  PackedDib brightest = image, darkest = image;
  Result done = run<Dilation>(brightest, element, 1, true);
  if (done == Result::Done) done = run<Erosion>(darkest, element, 1);
  if (done != Result::Done) return done;
  const DibEdit edit = brightest.edit();
  const DibView dark = darkest.view();
  platform::for_rows(edit.height, [&](int first, int last) {
    for (int y = first; y < last; ++y) subtract_row(dark.row(y), edit.width, edit.row(y));
  });
  image = std::move(brightest);
  return Result::Done;
}

Result dib_morphology_filter(PackedDib& image, int passes, int strength, DibShape shape, DibFilterSize size,
                             DibMorphologyFilter filter, int threshold) {
  static constexpr const char* kElements[] = {"Square 2x2", "Row 3x1",    "Column 1x3",  "Cross 3x3",
                                              "Circle 5x5", "Circle 7x7", "Circle 11x11"};
  static constexpr const char* kTopHats[] = {"tophat 3x3", "tophat 5x5", "tophat 7x7"};
  static constexpr const char* kWells[] = {"well 3x3", "well 5x5", "well 7x7"};
  static constexpr const char* kSquares[] = {"Square 3x3", "Square 5x5", "Square 7x7"};
  if (depth_of(image) < 8) return Result::Failed;
  const auto named = [](const char* name) -> const DibKernel& { return *dib_builtin_kernel(name); };
  if (filter <= kMorphClose) {
    static constexpr decltype(&dib_erode) kRuns[] = {dib_erode, dib_dilate, dib_open, dib_close};
    if (shape < kShapeSquare2 || shape > kShapeCircle11) return Result::Failed;
    return kRuns[filter](image, named(kElements[shape]), passes);
  }
  if (filter >= kMorphTopHat && filter <= kMorphGradient && (size < kSizeSmall || size > kSizeLarge))
    return Result::Failed;
  switch (filter) {
    case kMorphTopHat:
      return dib_convolve(image, named(kTopHats[size]), passes, strength);
    case kMorphWell:
      return dib_convolve(image, named(kWells[size]), passes, strength);
    case kMorphGradient:
      return dib_morph_gradient8(image, named(kSquares[size]));
    case kMorphDistance:
      return dib_distance_map(image, threshold);
    case kMorphThinning:
      return dib_thin(image, threshold);
    default:
      return Result::Unchanged;  // this operation is not implemented
  }
}
