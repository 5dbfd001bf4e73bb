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
  CaptureSettings& c = app().capture;
  c.astroCaptureAll = chosen.every_frame;
  c.astroInterval = chosen.interval;
  c.astroLimitOn = chosen.limited;
  c.astroTimes = chosen.images;
  const platform::SettingsBatch batch;
  naming_->set_capture_folder();
  kAstroCaptureAll.write(c.astroCaptureAll);
  kAstroInterval.write(c.astroInterval);
  kAstroLimitOn.write(c.astroLimitOn);
  kAstroTimes.write(c.astroTimes);
  return true;
}
