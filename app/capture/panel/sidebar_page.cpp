#include "app/capture/panel/sidebar_page.h"

#include <QCheckBox>
#include <QGridLayout>
#include <QLabel>

#include "app/capture/panel/camera_pane.h"
#include "lintavo/lintavo.h"
#include "platform/settings.h"
#include "ui/icons.h"

namespace panel {

CCameraSidebarPage::CCameraSidebarPage() {
  std::vector<QCheckBox*> in_order;
  for (const GroupSpec& spec : group_table()) {
    const Group group = spec.group;
    if (!group_is_optional(group) || !(spec.modes & running_mode()) || boxes_.contains(group)) continue;
    auto* const box = add<QCheckBox>(QStringLiteral("group%1").arg(static_cast<int>(group)), group_name(group));
    box->setIcon(ui::icon(group_icon(group)));
    box->setChecked(IsGroupEnabled(group));
    in_order.push_back(boxes_[group] = box);
  }
  auto* const grid = new QGridLayout(this);
  grid->addWidget(new QLabel(lintavo_string("ids_preferences_sidebar_groups")), 0, 0, 1, 2);
  const int rows = (static_cast<int>(in_order.size()) + 1) / 2;
  for (int i = 0; QCheckBox* const box : in_order) {
    grid->addWidget(box, 1 + i % rows, i / rows);
    ++i;
  }
  grid->setRowStretch(1 + rows, 1);
}

bool CCameraSidebarPage::apply() {
  bool changed = false;
  {
    const platform::SettingsBatch batch;
    for (const auto& [group, box] : boxes_) {
      if (box->isChecked() == IsGroupEnabled(group)) continue;
      enable_group(group, box->isChecked());
      changed = true;
    }
  }
  if (auto* const pane = dynamic_cast<CCameraPane*>(&camera_pane()); pane && changed) pane->RebuildGroups();
  return true;
}

}  // namespace panel
