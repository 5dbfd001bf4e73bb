#include "app/process/plots/line_samples.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>

#include "app/capture/live_run.h"
#include "app/imagewin/scope_view.h"
#include "app/measure/layers.h"
#include "dovrin/dovrin.h"
#include "morvessa/deep_samples.h"

namespace {

// Shapes may lie anywhere after a crop: only the steps that can meet the picture are taken.
template <class F>
void walk(Point32 from, Point32 to, QSize size, F visit) {
  const int64_t start[] = {from.x, from.y}, way[] = {int64_t{to.x} - from.x, int64_t{to.y} - from.y};
  const int64_t limit[] = {size.width(), size.height()};
  const int major = std::abs(way[0]) > std::abs(way[1]) ? 0 : 1, minor = 1 - major;
  const int64_t steps = std::abs(way[major]), rise = std::abs(way[minor]);
  const int64_t first = way[major] > 0 ? -start[major] : start[major] - limit[major] + 1;
  for (int64_t i = std::max<int64_t>(0, first); i < std::min(steps, first + limit[major]); ++i) {
    const uint64_t risen =
        static_cast<uint64_t>(i) * static_cast<uint64_t>(rise) + static_cast<uint64_t>(steps - 1) / 2;
    const auto aside = static_cast<int64_t>(risen / static_cast<uint64_t>(steps));
    int64_t at[2];
    at[major] = start[major] + (way[major] > 0 ? i : -i);
    at[minor] = start[minor] + (way[minor] > 0 ? aside : -aside);
    if (at[minor] >= 0 && at[minor] < limit[minor]) visit(Point32{static_cast<int>(at[0]), static_cast<int>(at[1])});
  }
}

// Own samples may lie beyond black and white: the graph has room for all.
void fit_scale(LineProfile& profile) {
  double least = 0, most = 255;
  for (const PixelLevels& levels : profile.samples)
    for (const double level : levels) least = std::min(least, level), most = std::max(most, level);
  if (least == 0 && most == 255) return;
  const LevelScale wide{profile.scale.count(least), profile.scale.count(most)};
  for (PixelLevels& levels : profile.samples)
    for (double& level : levels) level = wide.level(profile.scale.count(level));
  profile.scale = wide;
}

}  // namespace

LineProfile SampleLineProfile(const CScopeView& view) {
  using namespace measure;
  ShapeGeometry shape = get_selected_shape_geometry(&view);
  const bool open = shape.kind == kKindLine || shape.kind == kKindFreehand || shape.kind == kKindPolyline;
  if (shape.points.empty() || !(open || shape.kind == kKindPolygon)) return {};
  if (!open) shape.points.push_back(shape.points.front());

  const PackedDib& image = view.image();
  LineProfile profile{
      .scale = image.level_scale(), .exact = has_samples(image), .own = bool(morvessa::OwnSamples(image))};
  const LiveRun* const live = live_run(&view);
  double length = 0, steps = 0;
  for (size_t i = 1; i < shape.points.size(); ++i) {
    const double x = std::abs(1.0 * shape.points[i].x - shape.points[i - 1].x),
                 y = std::abs(1.0 * shape.points[i].y - shape.points[i - 1].y);
    length += std::hypot(x, y);
    steps += std::max(x, y);
    walk(shape.points[i - 1], shape.points[i], view.picture_size(), [&](Point32 at) {
      if (!live) return profile.samples.push_back(pixel_levels(image, at));
      if (const auto colour = dovrin_get_pixel(live->handle(), at.x, at.y))
        profile.samples.push_back({double(red_of(*colour)), double(green_of(*colour)), double(blue_of(*colour))});
    });
  }
  if (steps > 0) profile.step = length / steps;
  fit_scale(profile);
  return profile;
}
