#include "netcam/core/own_stack.h"

#include <algorithm>

#include "netcam/core/network.h"
#include "netcam/usys/usys_log.h"

namespace quorlan {
namespace {

constexpr uint32_t kN2fTimer = 10000;  // milliseconds between two calls of CChannelMgr::OnTimer

}  // namespace

void own_stack_start() {
  if (CChannelMgr::Startup()) network_reactor()->schedule_timer(kN2fTimer, true, CChannelMgr::OnTimer);
}

void own_stack_stop() {
  CChannelMgr::Shutdown();
}

bool OwnStackSource::start() {
  const platform::Lock guard(lock_);
  ChannelParams channel;
  channel.name = channel.url = url_;
  channel.client = this;
  channel_ = CChannelMgr::AddChannel(channel);
  if (channel_) stream_ = &decoder_.receiver;
  return channel_ != 0;
}

void OwnStackSource::stop() {
  usys_smartptr<PictureReceiver> stream;
  uint32_t channel;
  {
    const platform::Lock guard(lock_);  // once stream_ is null, no frame reaches the decoder any more
    stream = std::exchange(stream_, nullptr);
    channel = std::exchange(channel_, 0);
  }
  if (channel) CChannelMgr::DelChannel(channel);
  decoder_.finish();
  decoder_.close();
}

void OwnStackSource::on_event(ChannelEvent event, const ChannelEventData& data) {
  if (event != ChannelEvent::Statistics) {
    USYS_LOG("n2fnotify, ev = %u, addr = %s, port = %hu", static_cast<unsigned>(event), data.address.c_str(),
             data.port);
  }
  if (event != ChannelEvent::Closed) return;
  const platform::Lock guard(lock_);
  const auto reactor = network_reactor();
  if (!stream_ || channel_ != data.id || !reactor) return;
  reactor->post_task([stream = stream_] { stream->on_lost(); });
}

void OwnStackSource::on_frame(const FrameInfo& frame, const ParamSets* sets, const RtpPacketBuf* first) {
  const platform::Lock guard(lock_);
  if (!stream_) return;
  media::Owned<AVPacket> packet = assembler_.assemble(frame, sets, first);
  if (decoder_.run.paused() || !packet) return decoder_.queue.gap();
  if (!decoder_.opened() && !(frame.key && !assembler_.sets().empty() && begin(frame.fourcc))) return;
  bytes_ += frame.bytes;
  if (++frames_ % 100 == 1) {
    USYS_LOG("outframe, n2fout = %u, n2fbytes = %llu", frames_, static_cast<unsigned long long>(bytes_));
  }
  if (const auto table = device_table()) table->heard(serial_);
  decoder_.put(std::move(packet));
}

// Opens the decoder at the first key frame, which contains everything that a decoder needs.
bool OwnStackSource::begin(uint32_t codec) {
  const std::vector<uint8_t>& sets = assembler_.sets();
  const media::Owned<AVCodecParameters> video(avcodec_parameters_alloc());
  if (video) video->extradata = static_cast<uint8_t*>(av_mallocz(sets.size() + AV_INPUT_BUFFER_PADDING_SIZE));
  if (!video || !video->extradata) return false;
  std::ranges::copy(sets, video->extradata);
  video->extradata_size = static_cast<int>(sets.size());
  video->codec_type = AVMEDIA_TYPE_VIDEO;
  video->codec_id = codec == kH265 ? AV_CODEC_ID_HEVC : AV_CODEC_ID_H264;
  if (decoder_.open(*video, {1, 90000}, {0, 1}) && decoder_.begin()) return true;
  stream_->on_end();
  return false;
}

}  // namespace quorlan
