// Joins the library's own RTSP stack to the stream objects and to the reactor.
#pragma once

namespace quorlan {

// After network_start. When it fails, so does the start of every stream that asks for the stack.
void own_stack_start();
// Before network_stop, which then gives the open streams their end. Does nothing when it was not started.
void own_stack_stop();

}  // namespace quorlan
