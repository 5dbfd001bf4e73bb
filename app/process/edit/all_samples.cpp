#include "app/process/edit/all_samples.h"

#include "morvessa/deep_samples.h"

Change on_all_samples(const Change& change) {
  return [change](PackedDib& image) {
    if (!morvessa::OwnSamples(image)) return change(image);
    const LevelScale shown = image.level_scale();
    PackedDib samples = image.low_bits().low_bits();
    const LevelScale first = samples.level_scale();
    samples.set_level_scale(shown);
    samples.set_resolution(image.resolution());
    if (const Result done = change(samples); done != Result::Done) return done;
    samples.set_level_scale(first);
    PackedDib result = PackedDib::create_like(image, samples.width(), samples.height()), low = result;
    result.set_resolution(samples.resolution());
    low.set_low_bits(std::move(samples));
    result.set_low_bits(std::move(low));
    if (!result || !morvessa::spread_own_samples(result, shown)) return Result::NoMemory;
    image = std::move(result);
    return Result::Done;
  };
}
