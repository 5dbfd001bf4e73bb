// The stack is not part of the library yet: no channel is ever accepted, so a stream that asks for one fails at once.
#include "netcam/n2f/n2f_api.h"

namespace quorlan {

void (*g_n2f_log_hook)(char, const char*, int, const char*, va_list) = nullptr;
void (*g_n2f_frame_hook)(const FrameInfo&, const ParamSets*, const RtpPacketBuf*, usys_smartptr_mtbase*) = nullptr;
int (*g_n2f_notify_hook)(ChannelEvent, const ChannelEventData&, usys_smartptr_mtbase*) = nullptr;

bool CChannelMgr::Startup() {
  return false;
}
void CChannelMgr::Shutdown() {}
uint32_t CChannelMgr::AddChannel(const ChannelParams&) {
  return 0;
}
uint32_t CChannelMgr::DelChannel(uint32_t) {
  return 0x80000300;
}
void CChannelMgr::OnTimer() {}

}  // namespace quorlan
