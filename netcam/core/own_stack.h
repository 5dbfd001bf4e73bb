// The packets of a listed camera, received by the library's own RTSP stack.
#pragma once
#include <string>

#include "netcam/core/packet_source.h"
#include "netcam/core/stream_decoder.h"
#include "netcam/core/stream_frames.h"
#include "netcam/n2f/n2f_api.h"
#include "platform/mutex.h"

namespace quorlan {

// Starts the library's own RTSP stack. Call network_start before this function. If the stack can't be started, every
// stream that requests it fails to start.
void own_stack_start();
// Stops the stack if it was started. Call network_stop after this function: open streams are told about their end on
// the reactor's thread.
void own_stack_stop();

// Receives the packets of a camera through the library's own RTSP stack. If the camera is lost, its stream ends: this
// source doesn't open it again.
class OwnStackSource final : public PacketSource, public ChannelClient {
 public:
  OwnStackSource(std::string url, std::string serial, StreamDecoder& decoder)
      : url_(std::move(url)), serial_(std::move(serial)), decoder_(decoder) {}

  bool start() override;
  void stop() override;

  void on_frame(const FrameInfo& frame, const ParamSets* sets, const RtpPacketBuf* first) override;
  void on_event(ChannelEvent event, const ChannelEventData& data) override;

 private:
  bool begin(uint32_t codec) REQUIRES(lock_);

  const std::string url_, serial_;
  StreamDecoder& decoder_;

  platform::Mutex lock_;
  // Gets the pictures; null while no frames may reach the decoder.
  usys_smartptr<PictureReceiver> stream_ GUARDED_BY(lock_);
  uint32_t channel_ GUARDED_BY(lock_) = 0, frames_ GUARDED_BY(lock_) = 0;
  uint64_t bytes_ GUARDED_BY(lock_) = 0;
  FrameAssembler assembler_ GUARDED_BY(lock_);
};

}  // namespace quorlan
