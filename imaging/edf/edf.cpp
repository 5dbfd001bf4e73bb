#include "imaging/edf/edf.h"

#include <algorithm>
#include <exception>
#include <new>
#include <optional>
#include <tuple>

#include "imaging/edf/align.h"
#include "imaging/edf/depth.h"
#include "imaging/edf/equalize.h"
#include "imaging/edf/frequency.h"
#include "imaging/edf/fusion.h"
#include "imaging/edf/stack.h"
#include "platform/log.h"
#include "platform/parallel.h"

namespace {

// Returns the most bytes that a method takes for each pixel of the padded plane, including the images that are fetched
// ahead.
int bytes_per_pixel(EdfMethod method) {
  constexpr int kBytes[] = {32, 56, 200, 44};
  return kBytes[static_cast<size_t>(method)];
}

void check_memory(const EdfStack& stack, int bytes) {
  const auto side = [](int n) { return static_cast<double>(edf_padded_side(n)); };
  const double need = side(stack.width()) * side(stack.height()) * bytes;
  if (std::max(side(stack.width()), side(stack.height())) > INT32_MAX ||
      need > static_cast<double>(platform::memory_available()))
    throw EdfStop{kEdfNoMemory};
}

// Gives all images to an aligner, each adjusted to the brightness of the stack's last image. Returns the colour sums of
// all images, and the last image.
std::pair<std::vector<EdfSums>, PackedDib> align(EdfStack& stack, const EdfGeometry& geometry, EdfAligner& aligner) {
  std::vector<EdfSums> sums;
  PackedDib last;
  stack.each(false, [&](int, const PackedDib& image) {
    sums.push_back(edf_colour_sums(geometry, image));
    aligner.survey(image);
  });
  stack.each(false, [&](int i, const PackedDib& image) {
    aligner.add(EdfFrame(geometry, edf_equalize_brightness(image, sums[static_cast<size_t>(i)], sums.back())));
    last = image;
    stack.progress(20, 30, i + 1, stack.count());
  });
  return {std::move(sums), std::move(last)};
}

// Prepares the images of a stack for all methods but Frequency. If alignment is wanted, each image is moved and
// adjusted in brightness to match the stack's last image. Otherwise the images stay as they are.
class Frames {
 public:
  Frames(EdfStack& stack, const EdfGeometry& geometry, EdfAlign align, int max_angle)
      : stack_(stack), geometry_(geometry), places_(static_cast<size_t>(stack.count())) {
    if (align == EdfAlign::None || stack.count() < 2) return;
    EdfAligner aligner(geometry, align == EdfAlign::ShiftScale ? 0 : max_angle, [&] { stack.check(); });
    std::tie(sums_, last_) = ::align(stack, geometry, aligner);
    places_ = aligner.places(places_.size() - 1);
    start_ = 30;
  }

  // Calls f(number, frame) for each image. Meanwhile the progress moves from `from` to `to` percent of the fusion.
  template <class F>
  void each(bool last_pass, int from, int to, const F& f) {
    const int whole = 95 - start_;
    stack_.each(last_pass, [&](int i, const PackedDib& image) {
      f(i, EdfFrame(geometry_, edf_resample(equalized(i, image), places_[static_cast<size_t>(i)], last_)));
      stack_.progress(start_ + whole * from / 100, start_ + whole * to / 100, i + 1, stack_.count());
    });
  }

 private:
  PackedDib equalized(int i, const PackedDib& image) const {
    return sums_.empty() ? image : edf_equalize_brightness(image, sums_[static_cast<size_t>(i)], sums_.back());
  }
  EdfStack& stack_;
  const EdfGeometry& geometry_;
  std::vector<EdfSums> sums_;
  std::vector<EdfPlace> places_;
  PackedDib last_;  // the last image, with which the others are aligned
  int start_ = 20;
};

PackedDib fuse_by_frequency(EdfStack& stack, const EdfOptions& options) {
  std::vector<std::optional<EdfPlace>> places;
  {
    const EdfGeometry geometry(stack.width(), stack.height());
    EdfAligner aligner(geometry, options.max_angle * 10, [&] { stack.check(); });
    align(stack, geometry, aligner);
    if (options.auto_ref) edf_choose_reference(stack);
    const auto reference = static_cast<size_t>(stack.order[0]);
    for (const EdfPlace& place : aligner.places(reference)) {
      const bool known = aligner.shows_same(places.size(), reference);
      places.push_back(known ? std::optional(place) : std::nullopt);
    }
  }
  return edf_fft_fuse(stack, places, edf_feature_registration(stack.cancel));
}

PackedDib fuse(EdfStack& stack, const EdfCommand& command, const EdfOptions& options) {
  const EdfGeometry geometry(stack.width(), stack.height());
  Frames frames(stack, geometry, command.align, options.max_angle * 10);
  if (command.method == EdfMethod::DepthMap) {
    EdfDepth depth(geometry, stack.count(), options, [&] { stack.check(); });
    {
      EdfSelection selection(geometry, EdfDepth::pair_levels(geometry, options));
      EdfPyramid pyramid(geometry);
      frames.each(false, 0, 60, [&](int i, const EdfFrame& frame) {
        pyramid.build(frame);
        selection.pass(pyramid, i);
      });
      depth.find(selection);
    }
    depth.smooth();
    std::optional<EdfFrame> before;
    frames.each(true, 60, 100, [&](int i, const EdfFrame& frame) {
      depth.take(i, frame, before ? &*before : nullptr);
      before.emplace(frame);
    });
    return depth.result();
  }
  std::unique_ptr<EdfFusion> fusion;
  if (command.method == EdfMethod::Weighted)
    fusion = std::make_unique<EdfBlend>(geometry, stack.count());
  else
    fusion = std::make_unique<EdfSelection>(geometry);
  {
    EdfPyramid pyramid(geometry);
    frames.each(true, 0, 100, [&](int i, const EdfFrame& frame) {
      pyramid.build(frame);
      fusion->pass(pyramid, i);
    });
  }
  PackedDib image = fusion->compose(options.brightness, options.foreground, options.background, stack.cancel);
  stack.check();
  return image;
}

EdfResult run(const EdfCommand& command, EdfSource& source, std::atomic<int>& percent,
              const std::atomic<bool>& cancel) {
  const int most = command.method == EdfMethod::DepthMap ? kEdfMaxDepthImages : kEdfMaxImages;
  if (source.count() < 1) throw EdfStop{kEdfFailed};
  if (source.count() > most) throw EdfStop{kEdfTooMany, most};
  EdfOptions options = command.options;
  for (const auto& [value, low, high] : {kEdfBrightness, kEdfForeground, kEdfBackground, kEdfDepthmap, kEdfIslands,
                                         kEdfLowpass, kEdfHighpass, kEdfContrast, kEdfMaxAngle})
    options.*value = std::clamp(options.*value, low, high);

  EdfStack stack(source, percent, cancel);
  check_memory(stack, bytes_per_pixel(command.method));
  EdfResult result{kEdfDone};
  PackedDib& image = result.image;
  image = command.method == EdfMethod::Frequency ? fuse_by_frequency(stack, options) : fuse(stack, command, options);
  image.set_resolution(stack.resolution());
  for (int i = 0; i < source.count(); ++i)
    if (std::ranges::find(stack.order, i) == stack.order.end()) result.left_out.push_back(i);
  stack.progress(100, 100, 1, 1);
  return result;
}

}  // namespace

EdfResult edf_run(const EdfCommand& command, EdfSource& source, std::atomic<int>& percent,
                  const std::atomic<bool>& cancel) {
  EdfResult result;
  platform::Workers workers(command.threads > 0 ? command.threads : platform::processor_count(), true);
  workers.run([&] {
    try {
      result = run(command, source, percent, cancel);
    } catch (const EdfStop& stop) {
      result.code = stop.code;
      result.index = stop.index;
    } catch (const std::bad_alloc&) {
      result.code = kEdfNoMemory;
    } catch (const std::exception& e) {
      platform::log_line(1, std::string("focus stacking: ") + e.what());
    }
  });
  if (cancel && result.code != kEdfDone) result.code = kEdfCancelled, result.index = -1;
  return result;
}
