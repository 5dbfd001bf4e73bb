// Properties of the readout: sizes and region, speed and depth, and errors of the grab.
#include "camlib/core/base_impl.h"
#include "camlib/core/give.h"
#include "platform/clock.h"

namespace {
constexpr int kSmallestRoi = 16;
}

// ---- Sizes. Live pictures and stills share one table.

int BaseImpl::find_size(int width, int height, uint32_t count) const {
  if (width == 0 && height == 0) return -1;
  for (uint32_t i = 0; i < count; i++) {
    const ResolutionEntry& s = helper_->info().size[i];
    if ((width == 0 || s.width == width) && (height == 0 || s.height == height)) return static_cast<int>(i);
  }
  return -1;
}

HRESULT BaseImpl::put_Size(int width, int height) {
  const int index = find_size(width, height, helper_->model().preview);
  return index < 0 ? E_INVALIDARG : put_eSize(static_cast<uint32_t>(index));
}
HRESULT BaseImpl::get_Size(int* width, int* height) {
  return get_Resolution(helper_->ResolutionIndex(), width, height);
}

HRESULT BaseImpl::put_eSize(uint32_t index) {
  if (index >= helper_->model().preview) return E_INVALIDARG;
  return stream_.while_stopped([&] {
    if (helper_->ResolutionIndex() == index) return;
    helper_->usb().clear_roi();
    helper_->SetResolution(index);
    stream_.reset_dark_field();
  });
}
HRESULT BaseImpl::get_eSize(uint32_t* index) {
  if (!index) return E_POINTER;
  *index = helper_->ResolutionIndex();
  return S_OK;
}
HRESULT BaseImpl::get_Resolution(uint32_t index, int* width, int* height) {
  if (index >= helper_->model().preview) return E_INVALIDARG;
  give(width, helper_->info().size[index].width);
  give(height, helper_->info().size[index].height);
  return S_OK;
}
HRESULT BaseImpl::get_ResolutionRatio(uint32_t index, int* numerator, int* denominator) {
  if (index >= helper_->model().preview) return E_INVALIDARG;
  give(numerator, helper_->info().size[index].numerator);
  give(denominator, helper_->info().size[index].denominator);
  return S_OK;
}

HRESULT BaseImpl::put_StillSize(int width, int height) {
  const int index = find_size(width, height, helper_->model().still);
  return index < 0 ? E_INVALIDARG : put_StillIndex(static_cast<uint32_t>(index));
}
HRESULT BaseImpl::get_StillSize(int* width, int* height) {
  return get_StillResolution(still_, width, height);
}
HRESULT BaseImpl::put_StillIndex(uint32_t index) {
  if (index >= helper_->model().still) return E_INVALIDARG;
  still_ = index;
  return S_OK;
}
HRESULT BaseImpl::get_StillIndex(uint32_t* index) {
  if (!helper_->model().still) return E_INVALIDARG;
  if (!index) return E_POINTER;
  *index = still_;
  return S_OK;
}
HRESULT BaseImpl::get_StillResolution(uint32_t index, int* width, int* height) {
  return index >= helper_->model().still ? E_INVALIDARG : get_Resolution(index, width, height);
}

// ---- Region of interest

std::optional<RawRect> BaseImpl::region(int x, int y, int width, int height) const {
  const ResolutionEntry& full = size();
  if ((x | y | width | height) & 1) return {};
  if (x == 0 && y == 0 && width == 0 && height == 0) return RawRect{};
  if (x < 0 || y < 0 || width < kSmallestRoi || height < kSmallestRoi || width > full.width - x ||
      height > full.height - y)
    return {};
  // At some sizes the raw frame has fewer rows than the picture. Then the region must have at least kSmallestRoi rows
  // in the raw frame, too.
  if (height * full.sent_height() < kSmallestRoi * full.height) return {};
  if (width == full.width && height == full.height) return RawRect{};
  return to_raw({x, y, x + width, y + height}, full.height);
}

HRESULT BaseImpl::put_Roi(int x, int y, int width, int height) {
  const std::optional<RawRect> roi = region(x, y, width, height);
  if (!roi) return E_INVALIDARG;
  CEzusb& usb = helper_->usb();
  // Whether the camera was opened with a prefix that makes the library store its settings ("$" or "!"). Only such a
  // camera changes its region without a restart of the stream.
  const bool kept = !helper_->key().empty();
  if (!kept && callbacks_.inside()) return RPC_E_WRONG_THREAD;
  if (usb.requested_roi() == *roi) return S_OK;
  const auto change = [&] {  // the size may have changed since the check above
    const std::optional<RawRect> now = region(x, y, width, height);
    if (now) usb.put_roi(*now);
    return now ? S_OK : E_INVALIDARG;
  };
  return kept ? stream_.change_region(change) : stream_.restart(change, CameraStream::Restart::NewRegion);
}

HRESULT BaseImpl::get_Roi(int* x, int* y, int* width, int* height) {
  const RawRect roi = helper_->usb().requested_roi();
  const int full_height = size().height;
  const PictureRect r = roi == RawRect{} ? PictureRect{0, 0, size().width, full_height} : to_picture(roi, full_height);
  give(x, r.left);
  give(y, r.top);
  give(width, r.width());
  give(height, r.height());
  return S_OK;
}

// ---- Speed and sampling

HRESULT BaseImpl::put_Speed(uint16_t level) {
  if (!helper_->info().max_speed) return E_UNEXPECTED;
  helper_->SetSpeed(level, false);
  helper_->WriteSpeedAndSkip();
  return S_OK;
}
HRESULT BaseImpl::get_Speed(uint16_t* level) {
  if (!helper_->info().max_speed) return E_UNEXPECTED;
  if (!level) return E_POINTER;
  *level = helper_->speed();
  return S_OK;
}
HRESULT BaseImpl::put_HZ(int mains) {
  if (!helper_->has(ZENTRIX_FLAG_MAINS)) return E_NOTIMPL;
  return helper_->put_Hz(static_cast<uint32_t>(mains));
}
HRESULT BaseImpl::get_HZ(int* mains) {
  if (!helper_->has(ZENTRIX_FLAG_MAINS)) return E_NOTIMPL;
  return read(mains, [](const IspSettings& s) { return s.mains; });
}
HRESULT BaseImpl::put_Mode(int skip) {
  if (!helper_->has(ZENTRIX_FLAG_BINSKIP)) return E_NOTIMPL;
  helper_->SetSkipMode(skip != 0);
  helper_->WriteSpeedAndSkip();
  return S_OK;
}
HRESULT BaseImpl::get_Mode(int* skip) {
  if (!helper_->has(ZENTRIX_FLAG_BINSKIP)) return E_NOTIMPL;
  if (!skip) return E_POINTER;
  *skip = helper_->skip();
  return S_OK;
}

HRESULT BaseImpl::get_BitDepth(int* high) {
  if (!high) return E_POINTER;
  *high = helper_->IsHighBitDepth();
  return S_OK;
}
HRESULT BaseImpl::put_BitDepth(int high) {
  return put_Option(ZENTRIX_OPTION_BITDEPTH, high != 0);
}
HRESULT BaseImpl::get_RawFormat(uint32_t* fourcc, uint32_t* bits) {
  give(fourcc, stream_.raw_fourcc(helper_->ResolutionIndex()));
  give(bits, static_cast<uint32_t>(depth()));
  return S_OK;
}
HRESULT BaseImpl::GetMaxFrameRate() {
  return GetMaxFrameRateAt(helper_->ResolutionIndex());
}

HRESULT BaseImpl::get_FrameRate(uint32_t* frames, uint32_t* milliseconds, uint32_t* total) {
  if (!frames && !milliseconds && !total) return E_POINTER;
  const CFrameRate::Rate rate = stream_.frame_rate.rate(platform::tick_ms());
  give(frames, rate.frames);
  give(milliseconds, rate.milliseconds);
  give(total, rate.total);
  return S_OK;
}
HRESULT BaseImpl::put_FrameRateLimitOff(int off) {
  stream_.frame_rate.put_limit_off(off != 0);
  return S_OK;
}

HRESULT BaseImpl::put_RealTime(int on) {
  stream_.settings.newest = on != 0;
  return S_OK;
}
HRESULT BaseImpl::get_RealTime(int* on) {
  if (!on) return E_POINTER;
  *on = stream_.settings.newest;
  return S_OK;
}

// ---- Exposure times for triggers and for video, and recovery from I/O errors

HRESULT BaseImpl::put_ModeExpoTime(int trigger, uint32_t microseconds) {
  return helper_->put_ModeExpoTime(trigger != 0, microseconds);
}
HRESULT BaseImpl::get_ModeExpoTime(int trigger, uint32_t* microseconds) {
  if (!microseconds) return E_POINTER;
  if (!helper_->has(ZENTRIX_FLAG_TRIGGER)) return E_NOTIMPL;
  *microseconds = helper_->get_ModeExpoTime(trigger != 0);
  return S_OK;
}
HRESULT BaseImpl::EnableNotify(int code) {
  if (code != kGrabRecoverable) return E_INVALIDARG;
  helper_->usb().put_notify_io_error(true);
  return S_OK;
}
HRESULT BaseImpl::DisableNotify(int code) {
  if (code != kGrabRecoverable) return E_INVALIDARG;
  helper_->usb().put_notify_io_error(false);
  return S_OK;
}
HRESULT BaseImpl::Recover(int code) {
  helper_->usb().RecoverFromError(code);
  stream_.recovered();
  return S_OK;
}
