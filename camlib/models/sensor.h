// What every sensor class derives from: its transport and its helper in one object. The helper goes first when the
// camera ends, and keeps its settings; then the transport closes. Helper: PLHlperBase, or a class that adds to it what
// cameras with different transports have in common; more goes to its constructor.
#pragma once
#include "camlib/helper/pl_helper.h"

template <class Usb, class Helper = PLHlperBase>
class PLHlper : public Usb, public Helper {
 public:
  template <class... More>
  PLHlper(const MemberInfo& info, const CameraOpen& how, const More&... more)
      : Usb(info.transfer, info.flags & ZENTRIX_FLAG_USB3 ? 1 : 2, how.model, how.id),
        Helper(static_cast<CEzusb&>(*this), info, how, more...) {}

  // Both bases have these: the helper's are meant.
  using Helper::IsTriggerMode;
  using Helper::model;
  using Helper::Open;
};
