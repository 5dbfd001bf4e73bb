#include "app/capture/pages/autoastro_page.h"

#include <QVBoxLayout>

#include "app/base/setting_keys.h"
#include "app/capture/live_host.h"
#include "app/capture/naming_block.h"
#include "app/capture/time_lapse_block.h"

CAutoastroPage::CAutoastroPage() {
  naming_ = NamingBlock::of_captures(camera_pane().GetCaptureFormat() == kFormatRaw, this);
  timing_ = new TimeLapseBlock(load_autoastro_settings(), this);
  auto* const rows = new QVBoxLayout(this);
  rows->addWidget(naming_);
  rows->addWidget(timing_);
}

bool CAutoastroPage::leave() {
  return naming_->check() && timing_->check();
}

bool CAutoastroPage::apply() {
  const TimeLapse chosen = timing_->choices();
  const platform::SettingsBatch batch;
  naming_->set_capture_folder();
  kAstroCaptureAll.write(chosen.every_frame);
  kAstroInterval.write(chosen.interval);
  kAstroLimitOn.write(chosen.limited);
  kAstroTimes.write(chosen.images);
  return true;
}
