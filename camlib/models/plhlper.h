// What every sensor class derives from: its transport and its helper in one object. The helper goes first when the
// camera ends, and keeps its settings; then the transport closes.
#pragma once
#include "camlib/helper/pl_helper.h"

template <class Usb>
class PLHlper : public Usb, public PLHlperBase {
 public:
  PLHlper(const MemberInfo& info, const CameraOpen& how)
      : Usb(info.transfer, info.flags & ZENTRIX_FLAG_USB3 ? 1 : 2, how.model, how.id),
        PLHlperBase(static_cast<CEzusb&>(*this), info, how) {}

  // Both bases have these: the helper's are meant.
  using PLHlperBase::IsTriggerMode;
  using PLHlperBase::model;
  using PLHlperBase::Open;
};
