#include <algorithm>
#include <deque>
#include <string>
#include <vector>

#include "camlib/models/member_list.h"

#define F(family) std::span<const ModelMember> family##_members();
MODEL_FAMILIES
#undef F

namespace {

struct Table {
  std::vector<ModelTableEntry> rows;
  // Keeps the names of the rows for USB2 ports, since ZentrixModel::name only points to a text.
  std::deque<std::u16string> names;

  // Adds a row. If usb2 is true, this is the second row of a USB3 camera, for USB2 ports.
  void add(const ModelMember& member, bool usb2) {
    const MemberInfo& info = *member.info;
    ZentrixModel model{info.name, info.flags, info.max_speed, info.previews, info.stills, {}};
    if (usb2) {
      model.name = names.emplace_back(std::u16string(info.name) + u"(USB2.0)").c_str();
      model.flags = (info.flags & ~ZENTRIX_FLAG_USB3) | ZENTRIX_FLAG_USB3_OVER_USB2;
    }
    for (size_t i = 0; i < std::max(info.previews, info.stills); i++)
      model.resolution[i] = {static_cast<uint32_t>(info.size[i].width), static_cast<uint32_t>(info.size[i].height)};
    rows.push_back({usb2 ? info.product_usb2 : info.product, &info, model, member.create});
  }

  Table() {
#define F(family) family##_members(),
    for (const std::span<const ModelMember> members : {MODEL_FAMILIES}) {
#undef F
      for (const ModelMember& m : members) {
        add(m, false);
        if (m.info->product_usb2[0]) add(m, true);
      }
    }
  }
};

}  // namespace

std::span<const ModelTableEntry> model_table() {
  static const Table table;
  return table.rows;
}

const ModelTableEntry* find_model(const UsbEntry& device) {
  if (device.vendor != kCameraVendorId || device.product == 0) return nullptr;
  const auto rows = model_table();
  const auto row = std::ranges::find_if(
      rows, [&](const ModelTableEntry& r) { return std::ranges::find(r.product, device.product) != r.product.end(); });
  return row == rows.end() ? nullptr : &*row;
}
