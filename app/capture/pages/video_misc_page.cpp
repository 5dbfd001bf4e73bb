#include "app/capture/pages/video_misc_page.h"

#include <QCheckBox>
#include <QVBoxLayout>

#include "app/capture/live_overlay.h"
#include "app/capture/setting_keys.h"
#include "dovrin/dovrin.h"

CVideoMsicPage::CVideoMsicPage() {
  auto* const rows = new QVBoxLayout(this);
  const auto check = [&](const char* name, bool on) {
    auto* const box = add<QCheckBox>(name);
    box->setChecked(on);
    rows->addWidget(box);
    return box;
  };
  markers_ = check("markers", marker_get_captureafter());
  measurements_ = check("measurements", kSnapWithMeasurements.read());
  grid_ = check("grid", kSnapWithGrid.read());
  localise("IDD_VIDEOMISC");
}

bool CVideoMsicPage::apply() {
  markers().put_into_captures(markers_->isChecked());
  kSnapWithMeasurements.write(measurements_->isChecked());
  kSnapWithGrid.write(grid_->isChecked());
  return true;
}
