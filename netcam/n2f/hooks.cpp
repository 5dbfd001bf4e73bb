#include "netcam/n2f/hooks.h"

namespace quorlan {

void (*g_n2f_log_hook)(char, const char*, int, const char*, va_list) = nullptr;
void (*g_n2f_frame_hook)(const FrameInfo&, const ParamSets*, const RtpPacketBuf*, usys_smartptr_mtbase*) = nullptr;
int (*g_n2f_notify_hook)(ChannelEvent, const ChannelEventData&, usys_smartptr_mtbase*) = nullptr;

void n2f_log(char level, const char* file, int line, const char* format, ...) {
  if (!g_n2f_log_hook) return;
  va_list arguments;
  va_start(arguments, format);
  g_n2f_log_hook(level, file, line, format, arguments);
  va_end(arguments);
}

void raise_event(ChannelEvent event, const ChannelEventData& data, usys_smartptr_mtbase* context) {
  if (g_n2f_notify_hook) g_n2f_notify_hook(event, data, context);
}

}  // namespace quorlan
