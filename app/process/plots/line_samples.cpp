#include "app/process/plots/line_samples.h"

#include <algorithm>
#include <cstdlib>

#include "app/capture/live_run.h"
#include "app/imagewin/dib_image.h"
#include "app/imagewin/scope_view.h"
#include "app/measure/layers.h"
#include "dovrin/dovrin.h"
#include "ui/theme.h"

namespace {

// Calls `visit` for the points of a line that lie in the picture. After the picture was cropped, a shape may lie far
// outside it, so the loop takes only the steps that can meet the picture.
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

}  // namespace

std::vector<ColorRef> SampleLineProfile(const CScopeView& view) {
  using namespace measure;
  ShapeGeometry shape = get_selected_shape_geometry(&view);
  const bool open = shape.kind == kKindLine || shape.kind == kKindFreehand || shape.kind == kKindPolyline;
  if (shape.points.empty() || !(open || shape.kind == kKindPolygon)) return {};
  if (!open) shape.points.push_back(shape.points.front());

  std::vector<ColorRef> samples;
  const LiveRun* const live = live_run(&view);
  for (size_t i = 1; i < shape.points.size(); ++i) {
    walk(shape.points[i - 1], shape.points[i], view.picture_size(), [&](Point32 at) {
      if (!live) return samples.push_back(ui::to_color_ref(pixel_colour(view.image(), at)));
      if (const auto colour = dovrin_get_pixel(live->handle(), at.x, at.y)) samples.push_back(*colour);
    });
  }
  return samples;
}
