// Packets of a listed camera that the library's own RTSP stack receives.
#pragma once
#include <string>

#include "netcam/core/packet_source.h"
#include "netcam/core/stream_decoder.h"
#include "netcam/core/stream_frames.h"
#include "netcam/n2f/n2f_api.h"
#include "platform/mutex.h"

namespace quorlan {

// After network_start. When it fails, so does the start of every stream that asks for the stack.
void own_stack_start();
// Before network_stop, which then gives the open streams their end. Does nothing when it was not started.
void own_stack_stop();

// Nothing is opened again: once the camera is gone, the stream is lost.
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
  usys_smartptr<PictureReceiver> stream_ GUARDED_BY(lock_);  // from start to stop: the decoder is there
  uint32_t channel_ GUARDED_BY(lock_) = 0, frames_ GUARDED_BY(lock_) = 0;
  uint64_t bytes_ GUARDED_BY(lock_) = 0;
  FrameAssembler assembler_ GUARDED_BY(lock_);
};

}  // namespace quorlan
