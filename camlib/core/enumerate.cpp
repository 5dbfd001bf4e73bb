// Lists the cameras, and opens one.
#include <algorithm>
#include <string>

#include "camlib/core/base_impl.h"
#include "camlib/helper/settings_names.h"
#include "camlib/log/guarded.h"
#include "camlib/models/model_table.h"
#include "platform/text.h"

namespace {

struct Found {
  std::u16string id;
  const ZentrixModel* model;
};

std::vector<Found> find_cameras() {
  std::vector<Found> all;
  for (const UsbEntry& device : usb_backend().list()) {
    const ModelTableEntry* row = find_model(device);
    if (row && device.id.size() < std::size(ZentrixInstance{}.id) && all.size() < ZENTRIX_MAX_CAMERAS)
      all.push_back({device.id, &row->model});
  }
  return all;
}

// Returns the name to show. If there are several cameras of a model, a number follows the name: " #1", " #2".
std::u16string shown_name(const std::vector<Found>& all, size_t which) {
  const auto alike = [&](const Found& f) { return f.model == all[which].model; };
  std::u16string name = all[which].model->name;
  if (std::ranges::count_if(all, alike) > 1)
    name += platform::to_utf16(
        " #" + std::to_string(1 + std::count_if(all.begin(), all.begin() + static_cast<ptrdiff_t>(which), alike)));
  return name;
}

// Opens a camera by the id of its device. `prefix` is the character that stood before this id, or 0 if there was none.
// The device needn't be connected yet.
HZentrix open_camera(char16_t prefix, std::u16string_view id) {
  const auto identity = parse_usb_id(id);
  const ModelTableEntry* row =
      identity ? find_model({std::u16string(id), identity->vendor, identity->product}) : nullptr;
  if (!row) return nullptr;
  CameraOpen how{.id = std::u16string(id), .temp_tint = prefix == 0 || prefix == u'!', .model = &row->model};
  if (prefix == u'$' || prefix == u'!') how.key = std::string(kSettingsRoot) + "/" + platform::to_utf8(row->model.name);
  return new BaseImpl(row->create(how));
}

uint32_t list_cameras(ZentrixInstance* list) {
  const std::vector<Found> all = find_cameras();
  for (size_t i = 0; list && i < all.size(); i++) {
    ZentrixInstance& to = list[i] = {};
    shown_name(all, i).copy(to.name, std::size(to.name) - 1);
    all[i].id.copy(to.id, std::size(to.id) - 1);
    to.model = all[i].model;
  }
  return static_cast<uint32_t>(all.size());
}

HZentrix open_by_id(const char16_t* id) {
  std::u16string_view rest = id ? id : u"";
  if (id && rest.empty()) return nullptr;
  char16_t prefix = 0;
  if (!rest.empty() && std::u16string_view(u"$!@").find(rest[0]) != std::u16string_view::npos) {
    prefix = rest[0];
    rest.remove_prefix(1);
  }
  if (!rest.empty()) return open_camera(prefix, rest);
  const std::vector<Found> all = find_cameras();
  return all.empty() ? nullptr : open_camera(prefix, all[0].id);
}

HZentrix open_by_index(uint32_t index) {
  const std::vector<Found> all = find_cameras();
  return index < all.size() ? open_camera(0, all[index].id) : nullptr;
}

}  // namespace

uint32_t Zentrix_Enum(ZentrixInstance* list) {
  return guarded(0u, [&] { return list_cameras(list); });
}
HZentrix Zentrix_Open(const char16_t* id) {
  return guarded<HZentrix>(nullptr, [&] { return open_by_id(id); });
}
HZentrix Zentrix_OpenByIndex(uint32_t index) {
  return guarded<HZentrix>(nullptr, [&] { return open_by_index(index); });
}
