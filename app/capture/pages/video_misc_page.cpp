#include "app/capture/pages/video_misc_page.h"

#include <QCheckBox>
#include <QVBoxLayout>

#include "app/base/app_state.h"
#include "app/base/messages.h"
#include "app/base/shell.h"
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
  measurements_ = check("measurements", read_flag("Settings", "CaptureWithMeasurement", false));
  grid_ = check("grid", read_flag("Settings", "CaptureWithGrid", false));
  localise("IDD_VIDEOMISC");
}

bool CVideoMsicPage::apply() {
  marker_set_captureafter(markers_->isChecked());
  write_setting("Settings", "CaptureWithMeasurement", measurements_->isChecked());
  write_setting("Settings", "CaptureWithGrid", grid_->isChecked());
  shell().broadcast(UM_MARKERS_CHANGED);  // a recording that runs follows
  return true;
}
