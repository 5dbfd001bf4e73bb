#include "app/capture/pages/video_misc_page.h"

#include <QVBoxLayout>

#include "app/base/messages.h"
#include "app/base/shell.h"
#include "app/capture/setting_keys.h"
#include "dovrin/dovrin.h"

CVideoMsicPage::CVideoMsicPage() {
  auto* const rows = new QVBoxLayout(this);
  rows->addWidget(markers_ = add_check("markers", marker_get_captureafter()));
  rows->addWidget(measurements_ = add_check("measurements", kSnapWithMeasurements.read()));
  rows->addWidget(grid_ = add_check("grid", kSnapWithGrid.read()));
  localise("IDD_VIDEOMISC");
}

bool CVideoMsicPage::apply() {
  marker_set_captureafter(markers_->isChecked());
  kSnapWithMeasurements.write(measurements_->isChecked());
  kSnapWithGrid.write(grid_->isChecked());
  shell().broadcast(UM_MARKERS_CHANGED);  // a recording that runs follows
  return true;
}
