// One opened video source: a camera, a URL or a local video file.
//
// Two threads: one reads packets, the other decodes, records and delivers. A camera that lists one resolution is
// opened, and opened again when it was lost, on the reading thread; everything else is opened once, on the thread that
// makes the object. With the own RTSP stack that stack's threads do the reading, and nothing is opened again.
// Part of the stream's work stands beside it: PacketQueue, PictureConverter, StreamRecorder.
#pragma once
#include <atomic>
#include <condition_variable>
#include <deque>
#include <mutex>
#include <string>
#include <thread>

#include "camera/dark_field.h"
#include "media/owned.h"
#include "media/wait_limit.h"
#include "netcam/core/mgr.h"
#include "netcam/core/records.h"
#include "netcam/core/stream_frames.h"
#include "netcam/core/stream_picture.h"
#include "netcam/core/stream_queue.h"
#include "netcam/core/stream_record.h"
#include "netcam/include/iquorlan.h"
#include "netcam/n2f/n2f_api.h"
#include "netcam/oep/gep_capture.h"
#include "platform/memory.h"

namespace quorlan {

// How cameras' streams are opened from now on.
struct StreamSwitches {
  std::atomic<bool> rtsp_over_tcp = false, own_stack = false;
};
extern StreamSwitches g_stream_switches;

// A camera's word: only a plain URL of its own kind of stream is ever opened.
bool is_camera_url(std::string_view url);

class CQuorlan final : public IQuorlanImpl, public DfcInterface, public cmdlistener {
 public:
  // device: null for a URL or a file. The caller holds the first reference.
  CQuorlan(std::string source, const Device* device);

  bool opened() const { return opened_; }
  const Device& device() const { return device_; }
  bool has_device() const { return !serial_.empty(); }
  const std::string& serial() const { return serial_; }  // of its camera

  HRESULT QueryInterface(const Guid& id, void** result) override;
  uint32_t AddRef() override { return 2; }
  uint32_t Release() override { return 2; }
  HRESULT StartPushMode(QUORLAN_IMAGE_CALLBACK image, QUORLAN_PARA_CALLBACK para, QUORLAN_BUFFER_PROVIDER provider,
                        void* ctx) override;
  HRESULT StartPullModeWithWndMsg(platform::WindowId window, uint32_t message) override;
  HRESULT StartPullModeWithCallback(QUORLAN_EVENT_CALLBACK event, void* ctx) override;
  HRESULT PullImage(void* buffer, int bits, int* width, int* height) override;

  // No image, parameter or event callback runs once it has returned, in whichever thread it was called first. S_FALSE:
  // was stopped before.
  HRESULT stop(bool notify_end = false);

  // Settings from the next picture on, by parameter id; null for another id.
  std::atomic<int>* setting(int id);
  // The window runs from the start of decoding. Within it a camera that lists one resolution is opened again when it
  // was lost. Only other streams may have it set, and for them it only delays the end notification.
  HRESULT set_window(int milliseconds);
  int window() const { return window_; }

  void pause(bool on);
  void seek(int milliseconds) { seek_ = milliseconds; }
  int position() const { return position_; }
  int duration() const { return duration_; }
  Point32 size() const;
  uint32_t fourcc() const { return fourcc_; }
  HRESULT record(std::string path);  // empty: stop
  HRESULT capture(QUORLAN_CAPTURE_CALLBACK done, void* ctx);

  void on_para_changed(int id, int32_t value) override;
  // From the own RTSP stack, on its threads; nothing of it is kept.
  void outframe(const FrameInfo* frame, const ParamSets* sets, const RtpPacketBuf* first);
  void n2fnotify(ChannelEvent event, const ChannelEventData& data);

 private:
  ~CQuorlan() override;  // stops it
  std::shared_ptr<IDfcBaseImpl> dark_field() override { return {std::shared_ptr<void>(), &dark_}; }

  struct Delivery {  // set by a start, cleared by stop
    QUORLAN_IMAGE_CALLBACK image = nullptr;
    QUORLAN_PARA_CALLBACK para = nullptr;
    QUORLAN_BUFFER_PROVIDER provider = nullptr;
    QUORLAN_EVENT_CALLBACK event = nullptr;
    void* ctx = nullptr;
    platform::WindowId window = 0;
    uint32_t message = 0;
    bool push = false;
  };

  // dev.cpp
  HRESULT start(const Delivery& delivery);
  bool open();
  bool take_stream(const AVStream& stream);
  bool open_decoder();
  void cleanup();
  void end_own_stream();
  bool set_size(int64_t width, int64_t height);
  void end_notification();
  void network_waits();  // from here on no longer than it may
  bool start_thread(std::thread& thread, void (CQuorlan::*body)());
  void wake();
  void sleep(int milliseconds);  // shorter when running_ or paused_ change

  // dev_read.cpp
  void thread_readpacket();
  void read_loop();
  bool seek_file(int milliseconds);
  void pace(uint64_t& due);

  // dev_decode.cpp
  void thread_decode();
  void decode_frame(const AVPacket* packet);
  void deliver(const AVFrame& picture);
  void notify_frame();
  void update_position(const AVFrame& picture);
  void describe_own_video();
  bool start_own_stack(uint32_t codec);

  // Fixed after construction.
  Device device_{};
  std::string source_, serial_;
  bool own_stack_ = false, local_file_ = false, paced_ = false, open_at_construction_ = true;

  std::atomic<bool> running_{true}, started_{false}, opened_{false}, stopped_{false}, paused_{false};
  std::atomic<int> window_{60000};
  std::atomic<int> grey_{0}, vflip_{0}, hflip_{0}, negative_{0};
  std::atomic<int> duration_{0}, position_{0}, seek_{0};
  std::atomic<uint32_t> fourcc_{0};
  std::atomic<bool> end_notified_{false};

  std::mutex control_lock_;  // start and stop, one at a time
  std::mutex para_lock_;     // held while a parameter callback runs
  Delivery delivery_;        // written under both locks, while no thread of the stream runs

  // The source, on the thread that opens it; the decoding thread runs only while it stays open.
  AVFormatContext* input_ = nullptr;
  int stream_index_ = -1;
  media::WaitLimit limit_;
  uint64_t opened_at_ = 0, frame_interval_us_ = 0;
  int64_t start_time_ = 0;  // of the file, microseconds
  media::Owned<AVCodecParameters> codec_;
  VideoStream video_;
  media::Owned<AVCodecContext> decoder_;
  PacketQueue queue_;
  StreamRecorder recorder_;
  const usys_smartptr<still_captures> stills_ = make_counted<still_captures>();
  std::thread reader_, own_stack_decoder_;
  std::mutex sleep_lock_;
  std::condition_variable changed_;  // running_, paused_ or decoded_all_

  // Decoding thread.
  media::Owned<AVFrame> picture_;
  PictureConverter converter_;
  IDfcBaseImpl dark_;
  platform::BigBlock push_image_;

  // Pull delivery: an image is free, being filled, ready, or being copied out.
  mutable std::mutex frame_lock_;
  BitmapInfoHeader header_;  // under frame_lock_
  std::deque<platform::BigBlock> free_, ready_;
  int pool_ = 0;  // how many there are in all

  // Own stack.
  uint32_t channel_ = 0;
  std::mutex own_stack_lock_;  // held while a frame is taken over
  FrameAssembler assembler_;
  std::atomic<bool> decoded_all_{false};
  uint32_t own_frames_ = 0;
  uint64_t own_bytes_ = 0;
};

}  // namespace quorlan
