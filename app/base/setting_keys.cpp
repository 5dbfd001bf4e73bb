#include "app/base/setting_keys.h"

#include <algorithm>

namespace {
using enum SubFolder;
constexpr SubFolder kMicroscopeSchemes[] = {None, Date, Days};
constexpr SubFolder kAstronomySchemes[] = {None, Target, Date, Days, TargetDate, TargetDays, DateTarget, DaysTarget};
}  // namespace

std::span<const SubFolder> subfolder_schemes() {
  if (g_astro_mode) return kAstronomySchemes;
  return kMicroscopeSchemes;
}

SubFolder Setting<SubFolder>::read() const {
  const auto all = subfolder_schemes();
  const int place = Setting<int>{section, name, -1, 0, static_cast<int>(all.size()) - 1, kAsUnsigned}.read();
  return place < 0 ? otherwise : all[static_cast<size_t>(place)];
}
void Setting<SubFolder>::write(SubFolder scheme) const {
  const auto all = subfolder_schemes();
  Setting<int>{section, name}.write(static_cast<int>(std::ranges::find(all, scheme) - all.begin()));
}
