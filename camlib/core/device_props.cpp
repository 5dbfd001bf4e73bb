// What concerns the device: sizes and region, speed, cooling, its memory and ports, parameter groups.
#include <algorithm>
#include <cstring>

#include "camlib/core/base_impl.h"
#include "camlib/usb/protocol.h"
#include "platform/clock.h"
#include "platform/text.h"

namespace {

constexpr int kSmallestRoi = 16;
constexpr uint32_t kEepromBytes = 0x10000;

template <class T>
void give(T* out, T value) {
  if (out) *out = value;
}

}  // namespace

// ---- Sizes. One table serves live pictures and stills.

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
  return get_Resolution(preview_, width, height);
}

HRESULT BaseImpl::put_eSize(uint32_t index) {
  if (index >= helper_->model().preview) return E_INVALIDARG;
  if (started_) return E_UNEXPECTED;
  if (in_callback()) return RPC_E_WRONG_THREAD;
  std::lock_guard life(life_);
  if (started_) return E_UNEXPECTED;
  if (preview_ == index) return S_OK;
  helper_->usb().clear_roi();
  preview_ = index;
  helper_->SetResolution(index);
  reset_dark_field();
  return S_OK;
}
HRESULT BaseImpl::get_eSize(uint32_t* index) {
  if (!index) return E_POINTER;
  *index = preview_;
  return S_OK;
}
HRESULT BaseImpl::get_ResolutionNumber() {
  return static_cast<HRESULT>(helper_->model().preview);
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
HRESULT BaseImpl::get_StillResolutionNumber() {
  return static_cast<HRESULT>(helper_->model().still);
}
HRESULT BaseImpl::get_StillResolution(uint32_t index, int* width, int* height) {
  return index >= helper_->model().still ? E_INVALIDARG : get_Resolution(index, width, height);
}

HRESULT BaseImpl::get_PixelSize(uint32_t index, float* x, float* y) {
  return helper_->get_PixelSize(index, x, y);
}
HRESULT BaseImpl::get_Field() {
  return helper_->usb().GetFieldCount();
}

// ---- Region of interest

HRESULT BaseImpl::put_Roi(int x, int y, int width, int height) {
  const int full_width = size().width, full_height = size().height;
  if ((x | y | width | height) & 1) return E_INVALIDARG;
  const bool none = x == 0 && y == 0 && width == 0 && height == 0;
  if (!none && (x < 0 || y < 0 || width < kSmallestRoi || height < kSmallestRoi || width > full_width - x ||
                height > full_height - y))
    return E_INVALIDARG;
  // Rows that are drawn apart must still be enough after binning.
  if (!none && height * size().sent_height() < kSmallestRoi * full_height) return E_INVALIDARG;
  RawRect roi;
  if (!none && (width != full_width || height != full_height)) roi = to_raw({x, y, x + width, y + height}, full_height);

  CEzusb& usb = helper_->usb();
  const bool kept = !helper_->key().empty();  // such a camera changes it while it streams
  if (!kept && in_callback()) return RPC_E_WRONG_THREAD;
  if (usb.requested_roi() == roi) return S_OK;
  if (!kept) return restart([&] { usb.put_roi(roi); }, Restart::NewRegion);
  usb.put_roi(roi);
  reset_dark_field();
  if (helper_->IsTriggerMode() && !on_grab_thread()) interrupt_grab();
  helper_->SendRectsToIsp();
  return S_OK;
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
HRESULT BaseImpl::put_RoiMode(int on, int x, int y) {
  return helper_->put_RoiMode(on, x, y);
}
HRESULT BaseImpl::get_RoiMode(int* on, int* x, int* y) {
  return helper_->get_RoiMode(on, x, y);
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
HRESULT BaseImpl::get_MaxSpeed() {
  return helper_->info().max_speed;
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

HRESULT BaseImpl::get_MonoMode() {
  return helper_->has(ZENTRIX_FLAG_MONO) ? S_OK : S_FALSE;
}
int BaseImpl::sensor_depth() const {
  return helper_->has(ZENTRIX_FLAG_BITDEPTH10)   ? 10
         : helper_->has(ZENTRIX_FLAG_BITDEPTH12) ? 12
         : helper_->has(ZENTRIX_FLAG_BITDEPTH14) ? 14
         : helper_->has(ZENTRIX_FLAG_BITDEPTH16) ? 16
                                                 : 8;
}
HRESULT BaseImpl::get_MaxBitDepth() {
  return sensor_depth();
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
  give(fourcc, raw_fourcc(preview_));
  const bool ccd = helper_->has(ZENTRIX_FLAG_PROGRESSIVE | ZENTRIX_FLAG_FIELDS);  // the others name the sensor's depth
  give(bits, ccd && !helper_->IsHighBitDepth() ? 8u : helper_->info().raw_bits);
  return S_OK;
}
HRESULT BaseImpl::GetMaxFrameRate() {
  return GetMaxFrameRateAt(preview_);
}
HRESULT BaseImpl::GetMaxFrameRateAt(uint32_t index) {
  return static_cast<HRESULT>(helper_->GetMaxFrameRateAt(index));
}

HRESULT BaseImpl::get_FrameRate(uint32_t* frames, uint32_t* milliseconds, uint32_t* total) {
  if (!frames && !milliseconds && !total) return E_POINTER;
  const CFrameRate::Rate rate = frame_rate_.rate(platform::tick_ms());
  give(frames, rate.frames);
  give(milliseconds, rate.milliseconds);
  give(total, rate.total);
  return S_OK;
}
HRESULT BaseImpl::put_FrameRateLimitOff(int off) {
  frame_rate_.put_limit_off(off != 0);
  return S_OK;
}

// ---- Temperature and cooling. Settings are kept for the next start; the camera is opened to take them at once.

HRESULT BaseImpl::get_Temperature(int16_t* tenths) {
  if (!helper_->has(ZENTRIX_FLAG_GETTEMPERATURE)) return E_NOTIMPL;
  if (!tenths) return E_POINTER;
  return helper_->Open() ? helper_->usb().GetTemperature(tenths) : E_UNEXPECTED;
}
HRESULT BaseImpl::put_Temperature(int16_t tenths) {
  if (!helper_->has(ZENTRIX_FLAG_PUTTEMPERATURE)) return E_NOTIMPL;
  return helper_->usb().SetTemperature(tenths);
}

HRESULT BaseImpl::get_Fan(uint16_t* speed) {
  if (!helper_->has(ZENTRIX_FLAG_FAN)) return E_NOTIMPL;
  if (!speed) return E_POINTER;
  *speed = helper_->fan();
  return S_OK;
}
HRESULT BaseImpl::put_Fan(uint16_t speed) {
  if (!helper_->has(ZENTRIX_FLAG_FAN)) return E_NOTIMPL;
  if (helper_->put_Fan(speed) == E_INVALIDARG) return E_INVALIDARG;
  return helper_->Open() ? S_OK : E_UNEXPECTED;
}
HRESULT BaseImpl::get_FanMaxSpeed() {
  return helper_->has(ZENTRIX_FLAG_FAN) ? helper_->info().fan_max : E_NOTIMPL;
}

HRESULT BaseImpl::get_TEC(int* on) {
  if (!helper_->has(ZENTRIX_FLAG_TEC_ONOFF)) return E_NOTIMPL;
  if (!on) return E_POINTER;
  *on = helper_->has_cooler() && helper_->tec();
  return S_OK;
}
HRESULT BaseImpl::put_TEC(int on) {
  if (!helper_->has(ZENTRIX_FLAG_TEC_ONOFF)) return E_NOTIMPL;
  helper_->put_TEC(on != 0);
  return helper_->Open() ? S_OK : E_UNEXPECTED;
}
HRESULT BaseImpl::get_TECTarget(int* tenths) {
  if (!helper_->has(ZENTRIX_FLAG_TEC_ONOFF)) return E_NOTIMPL;
  if (!tenths) return E_POINTER;
  *tenths = helper_->tec_target();
  return S_OK;
}
HRESULT BaseImpl::put_TECTarget(int tenths) {
  if (!helper_->has(ZENTRIX_FLAG_TEC_ONOFF)) return E_NOTIMPL;
  helper_->put_TECTarget(tenths);
  return helper_->Open() ? S_OK : E_UNEXPECTED;
}

// ---- Memory, serial port and LED

// How many bytes went over, or the error.
HRESULT BaseImpl::transfer(const UsbRequest& request, std::span<uint8_t> data) {
  uint32_t done = 0, error = 0;
  return helper_->usb().VendorOrClassRequest(request, data, &done, &error) ? static_cast<HRESULT>(done)
                                                                           : hresult_from_code(error);
}

// In pieces, since one request takes only so much; up to the end of what an address can name.
HRESULT BaseImpl::transfer_eeprom(uint8_t request, uint32_t address, uint8_t* buffer, uint32_t length) {
  if (!buffer) return E_POINTER;
  if (length == 0 || address >= kEepromBytes) return E_INVALIDARG;
  if (!helper_->Open()) return E_UNEXPECTED;
  std::span<uint8_t> left(buffer, std::min(length, kEepromBytes - address));
  HRESULT moved = 0;
  while (!left.empty()) {
    const auto piece = left.first(std::min(left.size(), kLongestRequest));
    const UsbRequest r{.in = request == kRequestEepromRead,
                       .request = request,
                       .value = static_cast<uint16_t>(address + static_cast<uint32_t>(moved))};
    const HRESULT done = transfer(r, piece);
    if (failed(done)) return done;
    moved += done;
    if (static_cast<size_t>(done) < piece.size()) break;
    left = left.subspan(piece.size());
  }
  return moved;
}
HRESULT BaseImpl::read_EEPROM(uint32_t address, uint8_t* buffer, uint32_t length) {
  return transfer_eeprom(kRequestEepromRead, address, buffer, length);
}
HRESULT BaseImpl::write_EEPROM(uint32_t address, const uint8_t* buffer, uint32_t length) {
  return transfer_eeprom(kRequestEepromWrite, address, const_cast<uint8_t*>(buffer), length);
}

HRESULT BaseImpl::transfer_uart(uint8_t request, uint8_t* buffer, uint32_t length) {
  if (!buffer) return E_POINTER;
  if (!helper_->Open()) return E_UNEXPECTED;
  return transfer({.in = request == kRequestUartRead, .request = request},
                  {buffer, std::min<size_t>(length, kLongestRequest)});
}
HRESULT BaseImpl::read_UART(uint8_t* buffer, uint32_t length) {
  return transfer_uart(kRequestUartRead, buffer, length);
}
HRESULT BaseImpl::write_UART(const uint8_t* buffer, uint32_t length) {
  return transfer_uart(kRequestUartWrite, const_cast<uint8_t*>(buffer), length);
}

HRESULT BaseImpl::put_LEDState(uint16_t led, uint16_t state, uint16_t period) {
  if (!helper_->Open()) return E_UNEXPECTED;
  const UsbRequest request{
      .in = false, .request = kRequestLed, .value = period, .index = static_cast<uint16_t>(led * 256 + state)};
  return failed(transfer(request, {})) ? E_FAIL : S_OK;
}

HRESULT BaseImpl::ST4PlusGuide(uint32_t direction, uint32_t milliseconds) {
  if (direction > 4 || (direction < 4 && milliseconds == 0)) return E_INVALIDARG;
  return helper_->Open() ? helper_->usb().ST4Pulse(direction, milliseconds) : E_UNEXPECTED;
}
HRESULT BaseImpl::ST4PlusGuideState() {
  return helper_->Open() && helper_->usb().ST4State();
}

// ---- Identity

HRESULT BaseImpl::get_SerialNumber(char serial[32]) {
  if (!serial) return E_POINTER;
  if (!helper_->Open()) return E_UNEXPECTED;
  const std::string& text = helper_->serial_number();
  if (text.empty()) return E_FAIL;
  memset(serial, 0, 32);
  text.copy(serial, 31);
  return S_OK;
}
HRESULT BaseImpl::get_ModelName(char name[64]) {
  if (!name) return E_POINTER;
  const std::string text = platform::to_utf8(helper_->model().name);
  name[text.copy(name, 63)] = 0;
  return S_OK;
}
HRESULT BaseImpl::get_ProductionDate(char date[10]) {
  if (!date) return E_POINTER;
  if (!helper_->Open()) return E_UNEXPECTED;
  const std::string& serial = helper_->serial_number();
  if (serial.size() < 8) return E_FAIL;
  const std::string text = "20" + serial.substr(2, 6);
  date[text.copy(date, 9)] = 0;
  return S_OK;
}
HRESULT BaseImpl::read_version(uint8_t request, char version[16]) {
  if (!version) return E_POINTER;
  if (!helper_->Open()) return E_UNEXPECTED;
  std::array<uint8_t, 16> text{};
  if (transfer({.request = request}, text) <= 0) return E_FAIL;
  memcpy(version, text.data(), text.size());
  return S_OK;
}
HRESULT BaseImpl::get_FwVersion(char version[16]) {
  return read_version(kRequestFirmwareVersion, version);
}
HRESULT BaseImpl::get_HwVersion(char version[16]) {
  return read_version(kRequestHardwareVersion, version);
}
HRESULT BaseImpl::get_FpgaVersion(char version[16]) {
  return version ? helper_->get_FpgaVersion(version) : E_POINTER;
}
HRESULT BaseImpl::get_Revision(uint16_t* revision) {
  if (!revision) return E_POINTER;
  if (!helper_->Open()) return E_UNEXPECTED;
  *revision = helper_->usb().GetRevision();
  return S_OK;
}
HRESULT BaseImpl::get_Model(const ZentrixModel** model) {
  if (!model) return E_POINTER;
  *model = &helper_->model();
  return S_OK;
}

HRESULT BaseImpl::put_RealTime(int on) {
  real_time_ = on != 0;
  return S_OK;
}
HRESULT BaseImpl::get_RealTime(int* on) {
  if (!on) return E_POINTER;
  *on = real_time_;
  return S_OK;
}

// ---- For the capture library

HRESULT BaseImpl::get_GrabErrorKind() {
  std::lock_guard guard(lock_);
  return error_kind_;
}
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
  std::lock_guard guard(lock_);
  recovered_ = true;
  changed_.notify_all();
  return S_OK;
}

// ---- Parameter groups

HRESULT BaseImpl::get_Count() {
  return static_cast<HRESULT>(helper_->Count());
}
HRESULT BaseImpl::get_ProductName(char16_t name[32]) {
  if (!name) return E_POINTER;
  name[helper_->ProductName().copy(name, 31)] = 0;
  return S_OK;
}
HRESULT BaseImpl::get_Record(uint32_t index, PgtRecord* record) {
  if (!record) return E_POINTER;
  *record = helper_->GetRecord(index);
  return S_OK;
}
HRESULT BaseImpl::AddRecord(const char16_t* name) {
  return helper_->AddRecord(name ? name : u"");
}
HRESULT BaseImpl::OverwriteRecord(uint32_t index) {
  return helper_->OverwriteRecord(index);
}
HRESULT BaseImpl::ReplaceAll(const PgtRecord* records, uint32_t count) {
  if (!records && count) return E_POINTER;
  return helper_->ReplaceAll({records, count});
}

// Depth and a quarter turn change what the threads work with.
HRESULT BaseImpl::ApplyRecord(uint32_t index) {
  if (index >= helper_->Count()) return kPgtGeneric;
  constexpr uint32_t quarter = kIspRotate90 | kIspRotate270;
  const uint32_t wanted = helper_->GetRecord(index).image.options;
  const uint32_t present = isp_settings(helper_->pipeline().get()).options;
  const bool turns = !(wanted & quarter) != !(present & quarter);
  const bool deepens = helper_->has(ZENTRIX_FLAG_HIGHDEPTH) && ((wanted ^ present) & kIspHighDepth);
  int result = 0;
  const auto apply = [&] {
    result = helper_->ApplyGroupRecord(index);
    helper_->WriteSpeedAndSkip();
  };
  if (!turns && !deepens) return apply(), result;
  const HRESULT restarted = restart([&] {
    apply();
    helper_->put_HighBitDepth(helper_->IsHighBitDepth());
  });
  return failed(restarted) ? restarted : result;
}
