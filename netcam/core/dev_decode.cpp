// The decoding half of a stream, and how its pictures reach the caller.
#include <algorithm>
#include <cstring>

#include "netcam/core/dev.h"
#include "netcam/core/network.h"
#include "netcam/usys/usys_log.h"

namespace quorlan {
namespace {

constexpr int kPullImages = 3;

}  // namespace

void CQuorlan::thread_decode() {
  USYS_LOG("CQuorlan::thread_decode, enter");
  PacketQueue::Entry entry;
  for (bool more = true; more && running_;) {
    if (paused_) {
      recorder_.settle();
      sleep(30);
      continue;
    }
    if (!queue_.take(entry, 100)) continue;
    switch (entry.kind) {
      case PacketQueue::Kind::Packet:
        if (entry.decode) decode_frame(entry.packet.get());
        if (own_stack_) describe_own_video();
        recorder_.record_write(*entry.packet, video_);
        entry.packet.reset();
        break;
      case PacketQueue::Kind::RecordEnd:
        recorder_.settle();
        break;
      case PacketQueue::Kind::Restart:
        avcodec_flush_buffers(decoder_.get());
        break;
      case PacketQueue::Kind::End:
        decode_frame(nullptr);
        more = window_ == 0 && !own_stack_;  // a file stays open until it is stopped
        if (more) end_notification();
        break;
    }
  }
  recorder_.end();
  decoded_all_ = true;
  wake();
  USYS_LOG("CQuorlan::thread_decode, leave");
}

// Null: what the decoder still holds. A packet that can't be decoded costs its own picture only.
void CQuorlan::decode_frame(const AVPacket* packet) {
  if (!picture_) picture_.reset(av_frame_alloc());
  if (!picture_ || avcodec_send_packet(decoder_.get(), packet) < 0) return;
  while (running_ && avcodec_receive_frame(decoder_.get(), picture_.get()) >= 0) deliver(*picture_);
}

void CQuorlan::deliver(const AVFrame& picture) {
  if (local_file_) update_position(picture);
  // A camera may change its resolution in mid-stream; callers are prepared for the one they were told.
  if (!set_size(picture.width, picture.height)) return;
  BitmapInfoHeader header;
  platform::BigBlock image;
  uint8_t* out = nullptr;
  {
    std::lock_guard guard(frame_lock_);
    header = header_;
    if (!delivery_.push) {
      if (!free_.empty()) {
        image = std::move(free_.front());
        free_.pop_front();
      } else if (pool_ < kPullImages) {
        image = platform::big_block(header.biSizeImage);
        pool_ += image != nullptr;
      }
      out = image.get();
    }
  }
  if (delivery_.provider) {
    out = static_cast<uint8_t*>(delivery_.provider(delivery_.ctx));
  } else if (delivery_.push) {
    if (!push_image_) push_image_ = platform::big_block(header.biSizeImage);
    out = push_image_.get();
  }
  if (!out) return;
  const PictureSettings settings{{grey_ != 0, hflip_ != 0, negative_ != 0}, vflip_ != 0};
  const bool converted = converter_.convert(picture, settings, &dark_, out);
  if (delivery_.push) {
    if (converted && delivery_.image) delivery_.image(out, &header, delivery_.ctx);
    return;
  }
  {
    std::lock_guard guard(frame_lock_);
    (converted ? ready_ : free_).push_back(std::move(image));
  }
  if (converted) notify_frame();
}

// An image waits in the ready queue.
void CQuorlan::notify_frame() {
  if (delivery_.window) platform::post_message(delivery_.window, delivery_.message, QUORLAN_EVENT_IMAGE);
  if (delivery_.event) delivery_.event(QUORLAN_EVENT_IMAGE, 0, delivery_.ctx);
}

void CQuorlan::update_position(const AVFrame& picture) {
  if (picture.best_effort_timestamp == AV_NOPTS_VALUE) return;
  const int64_t time = av_rescale_q(picture.best_effort_timestamp, video_.time_base, {1, 1'000'000}) - start_time_;
  position_ = static_cast<int>(std::max<int64_t>(time, 0) / 1000);
}

HRESULT CQuorlan::PullImage(void* buffer, int bits, int* width, int* height) {
  if (!started_ || !opened_) return E_UNEXPECTED;
  BitmapInfoHeader header;
  platform::BigBlock image;
  {
    std::lock_guard guard(frame_lock_);
    header = header_;
    if (buffer) {
      if (ready_.empty()) return E_UNEXPECTED;
      image = std::move(ready_.front());
      ready_.pop_front();
    }
  }
  if (width) *width = header.biWidth;
  if (height) *height = header.biHeight;
  if (!buffer) return S_OK;

  auto* to = static_cast<uint8_t*>(buffer);
  const size_t pitch = dib_pitch(header.biWidth);
  if (bits == 24) {
    memcpy(to, image.get(), header.biSizeImage);
  } else {
    for (int y = 0; y < header.biHeight; ++y) {
      const uint8_t* from = image.get() + y * pitch;
      if (bits == 32) {
        for (int x = 0; x < header.biWidth; ++x, from += 3, to += 4) {
          const uint32_t pixel = from[0] | from[1] << 8 | from[2] << 16;
          memcpy(to, &pixel, 4);
        }
      } else {
        for (int x = 0; x < header.biWidth; ++x, from += 3) *to++ = *from;
      }
    }
  }
  std::lock_guard guard(frame_lock_);
  free_.push_back(std::move(image));
  return S_OK;
}

void CQuorlan::outframe(const FrameInfo* frame, const ParamSets* sets, const RtpPacketBuf* first) {
  if (!frame || !first) {
    USYS_LOG("outframe, bad param");
    return;
  }
  std::lock_guard guard(own_stack_lock_);
  if (stopped_) {
    USYS_LOG("outframe, stopped = %s", "true");
    return;
  }
  media::Owned<AVPacket> packet = assembler_.assemble(*frame, sets, first);
  if (paused_ || !packet) return queue_.gap();
  if (!codec_ && (!frame->key || assembler_.sets().empty() || !start_own_stack(frame->fourcc))) return;
  own_bytes_ += frame->bytes;
  if (++own_frames_ % 100 == 1) {
    USYS_LOG("outframe, n2fout = %u, n2fbytes = %llu", own_frames_, static_cast<unsigned long long>(own_bytes_));
  }
  if (const auto table = device_table()) table->heard(serial_);
  queue_.put(std::move(packet), recorder_.active());
}

// What a recording must know and no demuxer has told: the decoder learns it from its first packet.
void CQuorlan::describe_own_video() {
  if (decoder_->width == 0) return;
  codec_->width = decoder_->width;
  codec_->height = decoder_->height;
  codec_->video_delay = decoder_->has_b_frames;
}

// With the first key frame: its codec, and the decoding thread.
bool CQuorlan::start_own_stack(uint32_t codec) {
  const std::vector<uint8_t>& sets = assembler_.sets();
  media::Owned<AVCodecParameters> video(avcodec_parameters_alloc());
  if (video) video->extradata = static_cast<uint8_t*>(av_mallocz(sets.size() + AV_INPUT_BUFFER_PADDING_SIZE));
  if (!video || !video->extradata) return false;
  std::ranges::copy(sets, video->extradata);
  video->extradata_size = static_cast<int>(sets.size());
  video->codec_type = AVMEDIA_TYPE_VIDEO;
  video->codec_id = codec == kH265 ? AV_CODEC_ID_HEVC : AV_CODEC_ID_H264;
  const Point32 listed = size();
  video->width = listed.x;
  video->height = listed.y;
  codec_ = std::move(video);
  video_ = {codec_.get(), {1, 90000}, {0, 1}};
  if (open_decoder()) {
    fourcc_ = codec;
    opened_ = true;
    recorder_.begin();
    if (start_thread(own_stack_decoder_, &CQuorlan::thread_decode)) return true;
    recorder_.end();
  }
  end_notification();
  return false;
}

}  // namespace quorlan
