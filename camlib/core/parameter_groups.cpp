// BaseImpl's functions for named groups of camera settings (IZentrixPgt). Each group is a PgtRecord.
#include "camlib/core/base_impl.h"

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
HRESULT BaseImpl::ReplaceAll(const PgtRecord* records, uint32_t count) {
  if (!records && count) return E_POINTER;
  return helper_->ReplaceAll({records, count});
}

// If a group changes the depth, or turns the picture by 90 degrees, the stream restarts, since its threads rely on
// both.
HRESULT BaseImpl::ApplyRecord(uint32_t index) {
  if (index >= helper_->Count()) return kPgtGeneric;
  constexpr uint32_t quarter = kIspRotate90 | kIspRotate270;
  const uint32_t wanted = helper_->GetRecord(index).image.options;
  const uint32_t present = isp_settings(helper_->pipeline().get()).options;
  const bool turns = !(wanted & quarter) != !(present & quarter);
  const bool deepens = helper_->has(ZENTRIX_FLAG_HIGHDEPTH) && ((wanted ^ present) & kIspHighDepth);
  const auto apply = [&] {
    const HRESULT result = helper_->ApplyGroupRecord(index);
    helper_->WriteSpeedAndSkip();
    return result;
  };
  if (!turns && !deepens) return apply();
  return stream_.restart([&] {
    const HRESULT result = apply();
    helper_->put_HighBitDepth(helper_->IsHighBitDepth());
    return result;
  });
}
