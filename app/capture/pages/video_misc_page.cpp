#include "app/capture/pages/video_misc_page.h"

#include <QVBoxLayout>

#include "app/capture/live_overlay.h"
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
  markers().put_into_captures(markers_->isChecked());
  kSnapWithMeasurements.write(measurements_->isChecked());
  kSnapWithGrid.write(grid_->isChecked());
  return true;
}
