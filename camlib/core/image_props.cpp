// Properties of the picture. Most of them are settings of the pipeline.
#include <cmath>
#include <numbers>

#include "camlib/core/base_impl.h"
#include "camlib/core/give.h"

namespace {

bool within(int value, int low, int high) {
  return value >= low && value <= high;
}
HRESULT done(bool ok, HRESULT without) {
  return ok ? S_OK : without;
}

}  // namespace

// ---- Exposure

HRESULT BaseImpl::get_AutoExpoEnable(int* on) {
  return read(on, [](const IspSettings& s) { return s.ae_enabled != 0; });
}
HRESULT BaseImpl::get_AutoExpoTarget(uint16_t* target) {
  return read(
      target, [](const IspSettings& s) { return s.ae_target; }, E_FAIL);
}
HRESULT BaseImpl::put_AutoExpoTarget(uint16_t target) {
  if (!within(target, 16, 220)) return E_INVALIDARG;
  return done(isp_put_auto_expo_target(helper_->pipeline().get(), target), E_FAIL);
}
HRESULT BaseImpl::put_MaxAutoExpoTimeAGain(uint32_t microseconds, uint16_t percent) {
  return helper_->put_MaxAutoExpoTimeAGain(microseconds, percent);
}
HRESULT BaseImpl::get_ExpoTime(uint32_t* microseconds) {
  if (!microseconds) return E_POINTER;
  const auto p = helper_->pipeline();
  *microseconds = isp_exposure(p.get()).time;
  return done(p != nullptr, E_UNEXPECTED);
}
HRESULT BaseImpl::get_EffectiveExpoTime(uint32_t* microseconds) {
  return microseconds ? helper_->GetEffectiveExpoTime(microseconds) : E_POINTER;
}
HRESULT BaseImpl::get_ExpTimeRange(uint32_t* min, uint32_t* max, uint32_t* def) {
  const IspRange<uint32_t>& range = helper_->info().exposure;
  give(min, range.minimum);
  give(max, range.maximum);
  give(def, range.standard);
  return S_OK;
}
HRESULT BaseImpl::get_ExpoAGain(uint16_t* percent) {
  if (!percent) return E_POINTER;
  const auto p = helper_->pipeline();
  *percent = isp_exposure(p.get()).gain;
  return done(p != nullptr, E_UNEXPECTED);
}
HRESULT BaseImpl::get_ExpoAGainRange(uint16_t* min, uint16_t* max, uint16_t* def) {
  const IspRange<uint16_t>& range = helper_->info().gain;
  give(min, range.minimum);
  give(max, range.maximum);
  give(def, range.standard);
  return S_OK;
}

// ---- Measuring rectangles

HRESULT BaseImpl::get_rect(IspArea area, PictureRect* rect) const {
  if (!rect) return E_POINTER;
  const auto p = helper_->pipeline();
  if (!p) return E_UNEXPECTED;
  *rect = isp_get_rect(p.get(), area);
  return S_OK;
}
HRESULT BaseImpl::get_AuxRect(PictureRect* rect) {
  return get_rect(IspArea::WhiteBalance, rect);
}
HRESULT BaseImpl::get_AWBAuxRect(PictureRect* rect) {
  return get_rect(IspArea::WhiteBalance, rect);
}
HRESULT BaseImpl::get_AEAuxRect(PictureRect* rect) {
  return get_rect(IspArea::Exposure, rect);
}
HRESULT BaseImpl::get_ABBAuxRect(PictureRect* rect) {
  return get_rect(IspArea::BlackBalance, rect);
}
HRESULT BaseImpl::put_AuxRectShow(int show) {
  return done(isp_put_ae_rect_shown(helper_->pipeline().get(), show != 0), E_UNEXPECTED);
}
HRESULT BaseImpl::get_AuxRectShow(int* show) {
  if (!show) return E_POINTER;
  const auto p = helper_->pipeline();
  *show = isp_ae_rect_shown(p.get());
  return done(p != nullptr, E_UNEXPECTED);
}

// ---- Colour and tone

HRESULT BaseImpl::put_hsb(int IspSettings::*what, int value, int low, int high) {
  if (helper_->has(ZENTRIX_FLAG_MONO)) return E_NOTIMPL;
  if (!within(value, low, high)) return E_INVALIDARG;
  const auto p = helper_->pipeline();
  IspSettings s = isp_settings(p.get());
  s.*what = value;
  return done(isp_put_hsb(p.get(), s.hue, s.saturation, s.brightness), E_FAIL);
}
HRESULT BaseImpl::get_hsb(int IspSettings::*what, int* value) const {
  if (helper_->has(ZENTRIX_FLAG_MONO)) return E_NOTIMPL;
  return read(
      value, [&](const IspSettings& s) { return s.*what; }, E_FAIL);
}
HRESULT BaseImpl::put_Hue(int hue) {
  return put_hsb(&IspSettings::hue, hue, -180, 180);
}
HRESULT BaseImpl::get_Hue(int* hue) {
  return get_hsb(&IspSettings::hue, hue);
}
HRESULT BaseImpl::put_Saturation(int saturation) {
  return put_hsb(&IspSettings::saturation, saturation, 0, 255);
}
HRESULT BaseImpl::get_Saturation(int* saturation) {
  return get_hsb(&IspSettings::saturation, saturation);
}
HRESULT BaseImpl::put_Brightness(int brightness) {
  return put_hsb(&IspSettings::brightness, brightness, -64, 64);
}
HRESULT BaseImpl::get_Brightness(int* brightness) {
  return get_hsb(&IspSettings::brightness, brightness);
}

HRESULT BaseImpl::put_Contrast(int contrast) {
  if (!within(contrast, -100, 100)) return E_INVALIDARG;
  const auto p = helper_->pipeline();
  return done(isp_put_contrast_gamma(p.get(), contrast, isp_settings(p.get()).gamma), E_FAIL);
}
HRESULT BaseImpl::get_Contrast(int* contrast) {
  return read(
      contrast, [](const IspSettings& s) { return s.contrast; }, E_FAIL);
}
HRESULT BaseImpl::put_Gamma(int gamma) {
  if (!within(gamma, 20, 180)) return E_INVALIDARG;
  const auto p = helper_->pipeline();
  return done(isp_put_contrast_gamma(p.get(), isp_settings(p.get()).contrast, gamma), E_FAIL);
}
HRESULT BaseImpl::get_Gamma(int* gamma) {
  return read(
      gamma, [](const IspSettings& s) { return s.gamma; }, E_FAIL);
}

HRESULT BaseImpl::put_Chrome(int grey) {
  if (helper_->has(ZENTRIX_FLAG_MONO)) return E_NOTIMPL;
  if (!isp_put_monochrome(helper_->pipeline().get(), grey != 0)) return E_UNEXPECTED;
  callbacks_.OnChrome();
  return S_OK;
}
HRESULT BaseImpl::get_Chrome(int* grey) {
  const HRESULT result = read(grey, [](const IspSettings& s) { return s.monochrome != 0; });
  if (failed(result) || !helper_->has(ZENTRIX_FLAG_MONO)) return result;
  *grey = 1;
  return S_FALSE;
}
HRESULT BaseImpl::put_Negative(int on) {
  return done(isp_put_option(helper_->pipeline().get(), kIspNegative, on != 0), E_UNEXPECTED);
}
HRESULT BaseImpl::get_Negative(int* on) {
  return read(on, [](const IspSettings& s) { return s.options & kIspNegative; });
}

HRESULT BaseImpl::put_mirror(IspMirror bit, bool on) {
  const auto p = helper_->pipeline();
  const uint32_t now = isp_settings(p.get()).mirror, wanted = on ? now | bit : now & ~bit;
  return done(isp_put_mirror(p.get(), wanted & kIspMirrorX, wanted & kIspMirrorY), E_UNEXPECTED);
}
HRESULT BaseImpl::put_HFlip(int on) {
  return put_mirror(kIspMirrorX, on != 0);
}
HRESULT BaseImpl::get_HFlip(int* on) {
  return read(on, [](const IspSettings& s) { return (s.mirror & kIspMirrorX) != 0; });
}
HRESULT BaseImpl::put_VFlip(int on) {
  return put_mirror(kIspMirrorY, on != 0);
}
HRESULT BaseImpl::get_VFlip(int* on) {
  return read(on, [](const IspSettings& s) { return (s.mirror & kIspMirrorY) != 0; });
}

HRESULT BaseImpl::put_LevelRange(const uint16_t low[4], const uint16_t high[4]) {
  if (!low || !high) return E_POINTER;
  std::array<uint8_t, 4> from{}, to{};
  for (size_t i = 0; i < 4; i++) {
    from[i] = static_cast<uint8_t>(low[i]);
    to[i] = static_cast<uint8_t>(high[i]);
  }
  return done(isp_put_level_range(helper_->pipeline().get(), from, to), E_UNEXPECTED);
}
HRESULT BaseImpl::get_LevelRange(uint16_t low[4], uint16_t high[4]) {
  if (!low || !high) return E_POINTER;
  const auto p = helper_->pipeline();
  if (!p) return E_UNEXPECTED;
  const IspSettings s = isp_settings(p.get());
  std::ranges::copy(s.level_low, low);
  std::ranges::copy(s.level_high, high);
  return S_OK;
}
HRESULT BaseImpl::LevelRangeAuto() {
  if (!stream_.frames_come()) return E_UNEXPECTED;
  return done(isp_level_range_auto(helper_->pipeline().get()), E_UNEXPECTED);
}

HRESULT BaseImpl::put_VignetEnable(int on) {
  return done(isp_put_vignet_enable(helper_->pipeline().get(), on != 0), E_UNEXPECTED);
}
HRESULT BaseImpl::get_VignetEnable(int* on) {
  return read(on, [](const IspSettings& s) { return s.vignetting != 0; });
}
HRESULT BaseImpl::put_VignetAmount(double amount) {
  const auto p = helper_->pipeline();
  return done(isp_put_vignet(p.get(), amount, isp_settings(p.get()).vignetting_mid_point), E_UNEXPECTED);
}
HRESULT BaseImpl::get_VignetAmount(double* amount) {
  return read(amount, [](const IspSettings& s) { return s.vignetting_amount; });
}
HRESULT BaseImpl::put_VignetMidPoint(double mid_point) {
  const auto p = helper_->pipeline();
  return done(isp_put_vignet(p.get(), isp_settings(p.get()).vignetting_amount, mid_point), E_UNEXPECTED);
}
HRESULT BaseImpl::get_VignetMidPoint(double* mid_point) {
  return read(mid_point, [](const IspSettings& s) { return s.vignetting_mid_point; });
}
HRESULT BaseImpl::put_VignetAmountInt(int amount) {
  return put_VignetAmount(amount * std::numbers::pi / 180 * 0.6);
}
HRESULT BaseImpl::get_VignetAmountInt(int* amount) {
  if (!amount) return done(helper_->pipeline() != nullptr, E_UNEXPECTED);
  return read(amount,
              [](const IspSettings& s) { return std::lround(s.vignetting_amount * 180 / (0.6 * std::numbers::pi)); });
}
HRESULT BaseImpl::put_VignetMidPointInt(int mid_point) {
  return put_VignetMidPoint(mid_point / 100.0 * 0.25);
}
HRESULT BaseImpl::get_VignetMidPointInt(int* mid_point) {
  if (!mid_point) return done(helper_->pipeline() != nullptr, E_UNEXPECTED);
  return read(mid_point, [](const IspSettings& s) { return std::lround(s.vignetting_mid_point * 400); });
}

HRESULT BaseImpl::put_Linear(const uint8_t* table8, const uint16_t* table16) {
  helper_->put_Linear(table8, table16);
  return S_OK;
}
HRESULT BaseImpl::put_Curve(const uint8_t* table8, const uint16_t* table16) {
  helper_->put_Curve(table8, table16);
  return S_OK;
}
HRESULT BaseImpl::put_ColorMatrix(const double matrix[9]) {
  if (!matrix) return E_POINTER;
  ColorMatrix m;
  std::copy_n(matrix, m.size(), m.begin());
  helper_->put_ColorMatrix(m);
  return S_OK;
}
HRESULT BaseImpl::GetDefaultColorMatrix(double matrix[9]) {
  if (!matrix) return E_POINTER;
  std::ranges::copy(helper_->info().matrix ? *helper_->info().matrix : ColorMatrix{}, matrix);
  return S_OK;
}
HRESULT BaseImpl::put_Demosaic(ZENTRIX_DEMOSAIC_CALLBACK callback, void* ctx) {
  helper_->put_Demosaic(callback, ctx);
  return S_OK;
}

// ---- White and black balance

HRESULT BaseImpl::put_TempTint(int temperature, int tint) {
  return helper_->has(ZENTRIX_FLAG_MONO) ? E_NOTIMPL : helper_->put_TempTint(temperature, tint);
}
HRESULT BaseImpl::get_TempTint(int* temperature, int* tint) {
  if (helper_->has(ZENTRIX_FLAG_MONO)) return E_NOTIMPL;
  if (!temperature && !tint) return E_POINTER;
  if (!helper_->temp_tint()) return E_NOTIMPL;
  const auto p = helper_->pipeline();
  if (!p) return E_UNEXPECTED;
  const IspSettings s = isp_settings(p.get());
  if (temperature) *temperature = s.temperature;
  if (tint) *tint = s.tint;
  return S_OK;
}
HRESULT BaseImpl::put_WhiteBalanceGain(const int32_t gain[3]) {
  if (helper_->has(ZENTRIX_FLAG_MONO)) return E_NOTIMPL;
  if (!gain) return E_POINTER;
  if (helper_->temp_tint()) return E_NOTIMPL;
  for (int i = 0; i < 3; i++)
    if (!within(gain[i], -127, 127)) return E_INVALIDARG;
  return done(isp_put_wb_gain(helper_->pipeline().get(), {gain[0], gain[1], gain[2]}), E_FAIL);
}
HRESULT BaseImpl::get_WhiteBalanceGain(int32_t gain[3]) {
  if (helper_->has(ZENTRIX_FLAG_MONO)) return E_NOTIMPL;
  if (!gain) return E_POINTER;
  if (helper_->temp_tint()) return E_NOTIMPL;
  const auto p = helper_->pipeline();
  if (!p) return E_UNEXPECTED;
  std::ranges::copy(isp_wb_gain(p.get()), gain);
  return S_OK;
}
HRESULT BaseImpl::put_InitWBGain(const uint16_t gain[3]) {
  if (helper_->has(ZENTRIX_FLAG_MONO)) return E_NOTIMPL;
  if (!gain) return E_POINTER;
  helper_->put_InitWBGain({gain[0], gain[1], gain[2]});
  return S_OK;
}
HRESULT BaseImpl::GetDefaultWBGain(uint16_t gain[3]) {
  if (!gain) return E_POINTER;
  std::ranges::copy(helper_->info().wb, gain);
  return S_OK;
}
HRESULT BaseImpl::put_BlackBalance(const uint16_t level[3]) {
  if (!level) return E_POINTER;
  if (std::max({level[0], level[1], level[2]}) >> depth()) return E_INVALIDARG;
  return done(isp_put_black_levels(helper_->pipeline().get(), {level[0], level[1], level[2]}, stream_.added_samples()),
              E_FAIL);
}
HRESULT BaseImpl::get_BlackBalance(uint16_t level[3]) {
  if (!level) return E_POINTER;
  const auto p = helper_->pipeline();
  if (!p) return E_UNEXPECTED;
  std::ranges::copy(isp_black_levels(p.get(), stream_.added_samples()), level);
  return S_OK;
}

// The next three functions start a one-push balance, which measures the next frame and then calls the callback once.
HRESULT BaseImpl::put_TempTintInit(ZENTRIX_TEMPTINT_CALLBACK callback, void* ctx) {
  if (helper_->has(ZENTRIX_FLAG_MONO)) return E_NOTIMPL;
  if (!stream_.frames_come()) return E_UNEXPECTED;
  if (!helper_->temp_tint()) return E_NOTIMPL;
  callbacks_.temp_tint.put(callback, ctx);
  return done(isp_start_white_balance(helper_->pipeline().get()), E_UNEXPECTED);
}
HRESULT BaseImpl::AwbInit(ZENTRIX_WBGAIN_CALLBACK callback, void* ctx) {
  if (helper_->has(ZENTRIX_FLAG_MONO)) return E_NOTIMPL;
  if (!stream_.frames_come()) return E_UNEXPECTED;
  if (helper_->temp_tint()) return E_NOTIMPL;
  callbacks_.wb_gain.put(callback, ctx);
  return done(isp_start_white_balance(helper_->pipeline().get()), E_UNEXPECTED);
}
HRESULT BaseImpl::AbbOnePush(ZENTRIX_BLACK_CALLBACK callback, void* ctx) {
  if (!stream_.frames_come()) return E_UNEXPECTED;
  callbacks_.black.put(callback, ctx);
  return done(isp_start_black_balance(helper_->pipeline().get()), E_UNEXPECTED);
}

// ---- Histograms, and which steps of the processing are switched on

HRESULT BaseImpl::GetHistogram(ZENTRIX_HISTOGRAM_CALLBACK callback, void* ctx) {
  return GetHistogramEx(callback, ctx, every_histogram_ ? ZENTRIX_HISTOGRAM_EVERY_FRAME : ZENTRIX_HISTOGRAM_NEXT_FRAME);
}
HRESULT BaseImpl::GetHistogramEx(ZENTRIX_HISTOGRAM_CALLBACK callback, void* ctx, int mode) {
  if (!stream_.started()) return E_UNEXPECTED;
  callbacks_.histogram.put(callback, ctx);
  helper_->put_Histogram(mode & 2 ? IspHistogram::EveryFrame : mode & 1 ? IspHistogram::NextFrame : IspHistogram::None);
  return S_OK;
}
HRESULT BaseImpl::put_HistogramCallback(ZENTRIX_RAW_HISTOGRAM_CALLBACK callback, void* ctx) {
  callbacks_.raw_histogram.put(callback, ctx);
  helper_->put_RawHistogram(callback != nullptr);
  return S_OK;
}

HRESULT BaseImpl::get_ProcessMode(int* mode) {
  return read(mode, [](const IspSettings& s) { return (s.process_flags & 0x3F) == kIspWhiteBalance; });
}
HRESULT BaseImpl::get_ProcessFlag() {
  const auto p = helper_->pipeline();
  return p ? isp_settings(p.get()).process_flags : 0;
}
