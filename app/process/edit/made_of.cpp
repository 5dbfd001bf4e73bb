#include "app/process/edit/made_of.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <utility>

#include "app/imagewin/scope_view.h"
#include "morvessa/kept.h"

ImageFacts facts_of(const CScopeView& view) {
  return facts_of({.image = view.image(), .info = view.info(), .calibration = view.calibration(), .kept = view.kept()});
}

ImageFacts facts_of(const ImageFile& file) {
  const Point32 dots = file.image.resolution();
  return {.calibration = file.calibration,
          .scale = file.calibration > 0         ? file.calibration
                   : dots_are_scale(file.image) ? dots.x
                                                : 0,
          .dots = dots,
          .coarse = file.info.coarseness(),
          .toned = file.info.toned,
          .kept = morvessa::keep_profile(morvessa::kept_of(file).profile)};
}

NewImage made_of(PackedDib image, std::span<const ImageFacts> sources) {
  const ImageFacts first = sources.empty() ? ImageFacts{.coarse = 0} : sources[0];
  const auto same = [&](auto number) {
    const double one = std::invoke(number, first);
    return std::ranges::all_of(
        sources, [&](const ImageFacts& f) { return std::abs(std::invoke(number, f) - one) <= one / 1000; });
  };
  const auto profile = [](const ImageFacts& f) { return f.kept ? f.kept->profile : morvessa::Bytes(); };
  const bool one_scale = same(&ImageFacts::scale);
  const bool one_density =
      same([](const ImageFacts& f) { return f.dots.x; }) && same([](const ImageFacts& f) { return f.dots.y; });
  image.set_resolution(one_density ? first.dots : Point32{});
  if (!one_scale && dots_are_scale(image)) image.set_resolution({});  // the user has given one of them another scale
  NewImage made{.image = std::move(image),
                .info = {.toned = std::ranges::any_of(sources, &ImageFacts::toned),
                         .coarse = static_cast<float>(same(&ImageFacts::coarse) ? first.coarse : 0)}};
  if (one_scale && std::ranges::any_of(sources, [](const ImageFacts& f) { return f.calibration > 0; }))
    made.calibration = first.scale;
  if (std::ranges::all_of(sources, [&](const ImageFacts& f) { return profile(f) == profile(first); }))
    made.kept = first.kept;
  return made;
}
