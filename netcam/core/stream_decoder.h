// The decoder of a stream: records its packets as they came, decodes them and hands over the pictures, all on one
// thread.
#pragma once
#include <atomic>
#include <cstdint>
#include <optional>
#include <thread>

#include "media/owned.h"
#include "netcam/core/run_state.h"
#include "netcam/core/stream_queue.h"
#include "netcam/core/stream_record.h"
#include "netcam/core/upright.h"
#include "netcam/usys/usys_smartptr.h"

namespace quorlan {

// The pace at which packets come.
enum class Pace {
  Live,   // each picture matters only now
  Timed,  // from a file, at its own rate
  Free,   // from a file, as fast as they are decoded: every picture counts
};

// Gets the pictures, on the threads of the stream.
class PictureReceiver : public virtual usys_smartptr_mtbase {
 public:
  // The first size holds for the stream's whole life. False: it is another one, or none that callers can be given.
  virtual bool take_size(int64_t width, int64_t height) = 0;
  virtual void on_picture(const AVFrame& picture) = 0;
  virtual void on_end() = 0;   // nothing can come any more
  virtual void on_lost() = 0;  // likewise, and the stream is to be stopped; on the reactor's thread
};

// open, begin, finish and close: the source's thread.
class StreamDecoder {
 public:
  StreamDecoder(PictureReceiver& receiver, Pace pace);

  // False: it is no video for this stream, or there is no decoder for it.
  bool open(const AVCodecParameters& codec, AVRational time_base, AVRational frame_rate);
  bool begin();   // packets may come; false: there is no thread to be had
  void finish();  // returns when all that came is decoded, or the stream was stopped
  void close();
  int64_t interval() const { return interval_; }  // from picture to picture, microseconds
  void put(media::Owned<AVPacket> packet) { queue.put(std::move(packet), recorder.active()); }

  // Any thread.
  bool opened() const { return opened_; }
  AVCodecID codec() const { return codec_id_; }  // none: not known yet
  uint32_t fourcc() const;
  int64_t time() const { return time_; }  // of the last picture, in microseconds; before it INT64_MIN
  void stop();                            // whoever waits for the queue returns
  void drain(int milliseconds);           // no packet will come: waits so long for the last pictures
  HRESULT stop_recording();               // returns when the file is finished: StreamRecorder::result

  const Pace pace;
  PictureReceiver& receiver;
  RunState run;
  PacketQueue queue;
  StreamRecorder recorder;
  Upright upright;           // before open()
  std::atomic<int> seek{0};  // milliseconds: where a paced file shall go on; 0: it is there

 private:
  void thread_decode();
  void decode(const AVPacket* packet);  // null: what the decoder still holds
  void show(const AVFrame& picture);
  bool await(int64_t time);  // until a film's picture is due; false: another place is wanted
  void describe();

  std::atomic<bool> opened_{false};
  std::atomic<AVCodecID> codec_id_{AV_CODEC_ID_NONE};
  std::atomic<int64_t> time_{INT64_MIN};
  media::Owned<AVCodecParameters> codec_;
  VideoStream video_;
  int64_t interval_ = 0;
  media::Owned<AVCodecContext> decoder_;
  std::thread thread_;
  std::atomic<bool> decoded_all_{false};

  // The thread's own.
  media::Owned<AVFrame> picture_{av_frame_alloc()}, before_{av_frame_alloc()};
  std::optional<int64_t> from_;  // pictures before this time are not shown; before_ is the last of them
  int64_t end_ = 0;              // of the last picture, in the film's microseconds
  int64_t due_ = 0;              // when that one was due; 0: the next one is at once
};

}  // namespace quorlan
