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
        recorder_.record_write(*entry.packet, video_);
        if (entry.decode) decode_frame(entry.packet.get());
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
        more = window_ == 0;  // a file stays open until it is stopped
        if (more) end_notification();
        break;
    }
  }
  recorder_.end();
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
  if (codec_->width == 0) {  // the own stack doesn't tell, and a recording must know
    codec_->width = picture.width;
    codec_->height = picture.height;
  }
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
  if (paused_) return queue_.gap();
  if (!codec_ && (!frame->key || !start_own_stack(*frame, sets))) return;
  size_t bytes = 0;
  for (const RtpPacketBuf* p = first; p; p = p->next) bytes += p->length;
  own_bytes_ += bytes;
  if (++own_frames_ % 100 == 1) {
    USYS_LOG("outframe, n2fout = %u, n2fbytes = %llu", own_frames_, static_cast<unsigned long long>(own_bytes_));
  }
  // A recording can begin with any key frame, so each carries the parameter sets.
  const size_t head = frame->key ? static_cast<size_t>(codec_->extradata_size) : 0;
  PacketPtr packet(av_packet_alloc());
  if (!bytes || !packet || head + bytes > INT32_MAX / 2 ||
      av_new_packet(packet.get(), static_cast<int>(head + bytes)) < 0) {
    return;
  }
  if (head) memcpy(packet->data, codec_->extradata, head);
  uint8_t* to = packet->data + head;
  for (const RtpPacketBuf* p = first; p; to += p->length, p = p->next) memcpy(to, p->data, p->length);
  own_time_ += static_cast<int32_t>(frame->timestamp - static_cast<uint32_t>(own_time_));  // 32 bits last 13 hours
  packet->pts = own_time_;
  if (frame->key) packet->flags |= AV_PKT_FLAG_KEY;
  if (const auto table = device_table()) table->heard(serial_);
  queue_.put(std::move(packet), recorder_.active());
}

// With the first key frame: its codec, and the decoding thread.
bool CQuorlan::start_own_stack(const FrameInfo& frame, const ParamSets* sets) {
  codec_.reset(avcodec_parameters_alloc());
  if (!codec_) return false;
  codec_->codec_type = AVMEDIA_TYPE_VIDEO;
  codec_->codec_id = frame.fourcc == make_fourcc('H', '2', '6', '5') ? AV_CODEC_ID_HEVC : AV_CODEC_ID_H264;
  const Point32 known = size();
  codec_->width = known.x;
  codec_->height = known.y;
  if (sets && sets->sps_length && sets->pps_length && sets->sps_length <= sizeof sets->sps &&
      sets->pps_length <= sizeof sets->pps) {
    const size_t length = sets->sps_length + sets->pps_length;
    codec_->extradata = static_cast<uint8_t*>(av_mallocz(length + AV_INPUT_BUFFER_PADDING_SIZE));
    if (codec_->extradata) {
      memcpy(codec_->extradata, sets->sps, sets->sps_length);
      memcpy(codec_->extradata + sets->sps_length, sets->pps, sets->pps_length);
      codec_->extradata_size = static_cast<int>(length);
    }
  }
  video_ = {codec_.get(), {1, 90000}, {0, 1}};
  own_time_ = frame.timestamp;
  if (open_decoder()) {
    fourcc_ = frame.fourcc;
    opened_ = true;
    recorder_.begin();
    if (start_thread(own_stack_decoder_, &CQuorlan::thread_decode)) return true;
    recorder_.end();
  }
  end_notification();
  return false;
}

}  // namespace quorlan
