// The base of every sensor class: its transport and its helper in one object. The helper is destroyed first and stores
// its settings, then the transport closes. The parameter Helper is PLHlperBase, or a class derived from it, such as
// FpgaCamera. The constructor passes its further arguments on to Helper.
#pragma once
#include "camlib/helper/pl_helper.h"

template <class Usb, class Helper = PLHlperBase>
class PLHlper : public Usb, public Helper {
 public:
  template <class... More>
  PLHlper(const MemberInfo& info, const CameraOpen& how, const More&... more)
      : Usb(info.transfer, info.flags & ZENTRIX_FLAG_USB3 ? 1 : 2, how.model, how.id),
        Helper(static_cast<CEzusb&>(*this), info, how, more...) {}

  // Transport and helper both have functions of these names. Calls mean those of the helper.
  using Helper::IsTriggerMode;
  using Helper::model;
  using Helper::Open;
};
