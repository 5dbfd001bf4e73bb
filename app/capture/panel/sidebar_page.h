// Preferences: which groups the camera pane shows.
#pragma once
#include "ui/page_sheet.h"

namespace panel {

class CCameraSidebarPage final : public ui::SheetPage {
 public:
  CCameraSidebarPage();
  bool apply() override;
};

}  // namespace panel
