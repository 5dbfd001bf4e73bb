#include "app/process/edit/made_of.h"

#include <algorithm>
#include <cmath>

#include "app/imagewin/scope_view.h"

ImageFacts facts_of(const CScopeView& view) {
  return {view.calibration(), view.image().resolution(), view.info().coarseness()};
}

ImageFacts facts_of(const ImageFile& file) {
  return {file.calibration, file.image.resolution(), file.info.coarseness()};
}

ImageFile made_of(PackedDib image, std::span<const ImageFacts> sources) {
  const ImageFacts first = sources.empty() ? ImageFacts{.coarse = 0} : sources[0];
  const auto shared = [&](double ImageFacts::*number) {
    const double one = first.*number;
    const bool same =
        std::ranges::all_of(sources, [&](const ImageFacts& f) { return std::abs(f.*number - one) <= one / 1000; });
    return same ? one : 0;
  };
  const bool one_resolution =
      std::ranges::all_of(sources, [&](const ImageFacts& f) { return f.resolution == first.resolution; });
  image.set_resolution(one_resolution ? first.resolution : Point32{});
  return {.image = std::move(image),
          .info = {.coarse = static_cast<float>(shared(&ImageFacts::coarse))},
          .calibration = shared(&ImageFacts::calibration)};
}
