#include "app/capture/panel/sidebar_page.h"

#include <QCheckBox>
#include <QLabel>
#include <QVBoxLayout>

#include "app/capture/panel/camera_pane.h"
#include "lintavo/lintavo.h"
#include "platform/settings.h"

namespace panel {

CCameraSidebarPage::CCameraSidebarPage() {
  auto* const rows = new QVBoxLayout(this);
  rows->addWidget(new QLabel(lintavo_string("ids_preferences_sidebar_groups")));
  for (const GroupSpec& spec : group_table()) {
    const int group = spec.group;
    if (!group_is_optional(group) || !(spec.modes & running_mode()) || has(group)) continue;
    auto* const box = add<QCheckBox>(group, group_name(group));
    box->setChecked(IsGroupEnabled(group));
    rows->addWidget(box);
  }
  rows->addStretch();
}

bool CCameraSidebarPage::apply() {
  bool changed = false;
  {
    const platform::SettingsBatch batch;
    for (const GroupSpec& spec : group_table()) {
      if (!has(spec.group)) continue;
      const bool on = at<QCheckBox>(spec.group)->isChecked();
      if (on == IsGroupEnabled(spec.group)) continue;
      enable_group(spec.group, on);
      changed = true;
    }
  }
  if (auto* const pane = dynamic_cast<CCameraPane*>(&camera_pane()); pane && changed) pane->RebuildGroups();
  return true;
}

}  // namespace panel
