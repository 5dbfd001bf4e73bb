// How the stack calls its hooks.
#pragma once
#include "netcam/n2f/n2f_api.h"

namespace quorlan {

void n2f_log(char level, const char* file, int line, const char* format, ...) __attribute__((format(printf, 4, 5)));
void raise_event(ChannelEvent event, const ChannelEventData& data, usys_smartptr_mtbase* context);

}  // namespace quorlan

#define N2F_ERROR(...) quorlan::n2f_log('e', __FILE__, __LINE__, __VA_ARGS__)
#define N2F_WARNING(...) quorlan::n2f_log('w', __FILE__, __LINE__, __VA_ARGS__)
#define N2F_PROGRESS(...) quorlan::n2f_log('t', __FILE__, __LINE__, __VA_ARGS__)
#define N2F_DETAIL(...) quorlan::n2f_log('p', __FILE__, __LINE__, __VA_ARGS__)
