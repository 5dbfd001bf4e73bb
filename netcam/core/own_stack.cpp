#include "netcam/core/own_stack.h"

#include "netcam/core/dev.h"
#include "netcam/core/network.h"
#include "netcam/n2f/n2f_api.h"
#include "netcam/usys/usys_log.h"

namespace quorlan {
namespace {

constexpr uint32_t kN2fTimer = 10000;  // ms

void forward_log(char, const char* file, int line, const char* format, va_list arguments) {
  usys_log_print(file, line, format, arguments);
}

void n2f_frame(const FrameInfo& frame, const ParamSets* sets, const RtpPacketBuf* first,
               usys_smartptr_mtbase* context) {
  if (auto* stream = dynamic_cast<CQuorlan*>(context)) stream->outframe(&frame, sets, first);
}

int n2f_notify(ChannelEvent event, const ChannelEventData& data, usys_smartptr_mtbase* context) {
  if (event == ChannelEvent::Fatal) {
    USYS_LOG("n2f_notify, fatal");
    return 0;
  }
  const usys_smartptr<CQuorlan> stream(dynamic_cast<CQuorlan*>(context));
  const auto reactor = network_reactor();
  if (!stream || !reactor) {
    USYS_LOG("n2f_notify, bad context");
    return -1;
  }
  reactor->post_task([=] { stream->n2fnotify(event, data); }, true);
  return 0;
}

}  // namespace

void own_stack_start() {
  g_n2f_log_hook = forward_log;
  g_n2f_frame_hook = n2f_frame;
  g_n2f_notify_hook = n2f_notify;
  if (CChannelMgr::Startup()) network_reactor()->schedule_timer(kN2fTimer, true, CChannelMgr::OnTimer);
}

void own_stack_stop() {
  CChannelMgr::Shutdown();
}

}  // namespace quorlan
