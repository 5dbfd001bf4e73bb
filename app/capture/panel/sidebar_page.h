// The preferences page that chooses which groups the camera pane shows.
#pragma once
#include <map>

#include "app/capture/panel/group_table.h"
#include "ui/page_sheet.h"

class QCheckBox;

namespace panel {

class CCameraSidebarPage final : public ui::SheetPage {
 public:
  CCameraSidebarPage();
  bool apply() override;

 private:
  std::map<Group, QCheckBox*> boxes_;
};

}  // namespace panel
