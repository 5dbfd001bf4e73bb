#include "netcam/core/dev.h"

#include <algorithm>
#include <chrono>
#include <system_error>

#include "netcam/core/network.h"
#include "netcam/usys/usys_log.h"
#include "platform/clock.h"
#include "platform/text.h"

namespace quorlan {
namespace {

constexpr int kStalled = 3000;       // ms without any progress of the network
constexpr int kGoodbye = 200;        // ms to tell the camera that the stream is over
constexpr int kLastPictures = 1000;  // ms
constexpr int64_t kProbeBytes = 1 << 20, kProbeTime = 2'000'000;
constexpr int kPacedThreads = 4;  // each delays the picture by one frame
constexpr int64_t kLongestInterval = 3'000'000;

// What a stream's own words (a playlist, a session description) may make the media library open.
constexpr char kFileProtocols[] = "file,crypto,data";
constexpr char kCameraProtocols[] = "rtp,srtp,udp,tcp,http,httpproxy";
constexpr char kNetworkProtocols[] =
    "rtp,srtp,udp,udplite,tcp,tls,http,https,httpproxy,crypto,data,ftp,sctp,srt,rist,mmsh,mmst,gopher,gophers,"
    "rtmp,rtmpe,rtmps,rtmpt,rtmpte,rtmpts,ffrtmpcrypt,ffrtmphttp";

bool is_url(std::string_view source) {
  return source.find("://") != std::string_view::npos;
}
bool is_unpaced_file(std::string_view source) {
  return !is_url(source) && source.starts_with('*');
}

uint32_t codec_fourcc(AVCodecID codec) {
  switch (codec) {
    case AV_CODEC_ID_H261:
      return make_fourcc('H', '2', '6', '1');
    case AV_CODEC_ID_H263:
      return make_fourcc('H', '2', '6', '3');
    case AV_CODEC_ID_MJPEG:
      return make_fourcc('M', 'J', 'P', 'G');
    case AV_CODEC_ID_MPEG4:
      return make_fourcc('X', 'V', 'I', 'D');
    case AV_CODEC_ID_WMV1:
      return make_fourcc('W', 'M', 'V', '1');
    case AV_CODEC_ID_WMV2:
      return make_fourcc('W', 'M', 'V', '2');
    case AV_CODEC_ID_H264:
      return make_fourcc('H', '2', '6', '4');
    case AV_CODEC_ID_VC1:
      return make_fourcc('W', 'V', 'C', '1');
    case AV_CODEC_ID_WMV3:
      return make_fourcc('W', 'M', 'V', '3');
    case AV_CODEC_ID_HEVC:
      return make_fourcc('H', '2', '6', '5');
    default:
      return 0;
  }
}

}  // namespace

StreamSwitches g_stream_switches;

bool is_camera_url(std::string_view url) {
  return (url.starts_with("rtsp://") || url.starts_with("http://")) &&
         std::all_of(url.begin(), url.end(), [](char c) { return static_cast<uint8_t>(c) > ' ' && c != 0x7F; });
}

CQuorlan::CQuorlan(std::string source, const Device* device)
    : source_(std::move(source)),
      queue_(!device && is_unpaced_file(source_) ? PacketQueue::Full::Wait : PacketQueue::Full::Drop) {
  if (device) {
    device_ = *device;
    serial_ = platform::to_utf8(platform::until_zero(device_.inst.serial));
    own_stack_ = g_stream_switches.own_stack && source_.starts_with("rtsp://");
    if (device_.video.count == 1) open_at_construction_ = !set_size(device_.video.width[0], device_.video.height[0]);
  } else if (!is_url(source_)) {
    local_file_ = true;
    window_ = 0;
    paced_ = !is_unpaced_file(source_);
    if (!paced_) source_.erase(0, 1);
  }
  if (open_at_construction_ && !own_stack_) open();
}

CQuorlan::~CQuorlan() {
  stop();
}

HRESULT CQuorlan::QueryInterface(const Guid& id, void** result) {
  if (!result) return E_POINTER;
  *result = id == kQuorlanImplId || id == kUnknownId ? static_cast<IQuorlanImpl*>(this)
            : id == kIidDfc                          ? static_cast<void*>(static_cast<IDfc*>(this))
                                                     : nullptr;
  return *result ? S_OK : E_NOINTERFACE;
}

HRESULT CQuorlan::StartPushMode(QUORLAN_IMAGE_CALLBACK image, QUORLAN_PARA_CALLBACK para,
                                QUORLAN_BUFFER_PROVIDER provider, void* ctx) {
  return start({.image = image, .para = para, .provider = provider, .ctx = ctx, .push = true});
}

HRESULT CQuorlan::StartPullModeWithWndMsg(platform::WindowId window, uint32_t message) {
  return start({.window = window, .message = message});
}

HRESULT CQuorlan::StartPullModeWithCallback(QUORLAN_EVENT_CALLBACK event, void* ctx) {
  return start({.event = event, .ctx = ctx});
}

HRESULT CQuorlan::start(const Delivery& delivery) {
  std::lock_guard control(control_lock_);
  if (stopped_ || started_) return E_UNEXPECTED;
  {
    std::lock_guard guard(para_lock_);
    delivery_ = delivery;
  }
  paused_ = false;
  started_ = true;  // a callback may come, and pull, before this returns
  bool accepted;
  if (own_stack_) {
    ChannelParams channel;
    channel.name = channel.url = source_;
    channel.context = this;
    channel_ = CChannelMgr::AddChannel(channel);
    accepted = channel_ != 0;
  } else {
    accepted = start_thread(reader_, &CQuorlan::thread_readpacket);
  }
  if (!accepted) {
    started_ = false;
    std::lock_guard guard(para_lock_);
    delivery_ = {};
    return E_FAIL;
  }
  if (const auto table = has_device() ? device_table() : nullptr) table->join(serial_, this);
  return S_OK;
}

HRESULT CQuorlan::stop(bool notify_end) {
  std::lock_guard control(control_lock_);  // whoever comes second waits until no callback can run any more
  if (stopped_.exchange(true)) return S_FALSE;
  USYS_LOG("CQuorlan::stop, enter");
  running_ = paused_ = false;
  limit_.stop();
  queue_.close();
  wake();
  if (const auto reactor = network_reactor()) stills_->stop(reactor);
  if (const auto table = has_device() ? device_table() : nullptr) {
    table->leave(this);
    table->handle_timeout(false);
  }
  if (channel_) CChannelMgr::DelChannel(std::exchange(channel_, 0));
  {
    std::lock_guard guard(own_stack_lock_);  // no frame of the own stack starts the decoder from here on
  }
  if (own_stack_decoder_.joinable()) own_stack_decoder_.join();
  if (reader_.joinable()) reader_.join();
  cleanup();
  if (notify_end) end_notification();
  started_ = false;
  {
    std::lock_guard guard(para_lock_);
    delivery_ = {};
  }
  std::lock_guard guard(frame_lock_);
  free_.clear();
  ready_.clear();
  USYS_LOG("CQuorlan::stop, leave");
  return S_OK;
}

bool CQuorlan::open() {
  if (has_device() && !is_camera_url(source_)) {
    USYS_LOG("CQuorlan::open, the camera names no stream that may be opened");
    return false;
  }
  input_ = avformat_alloc_context();
  if (!input_) return false;
  input_->interrupt_callback = limit_.interrupt();
  input_->probesize = kProbeBytes;
  input_->max_analyze_duration = kProbeTime;
  if (!local_file_) input_->fps_probe_size = 0;  // counting frames would take a second
  const bool file = local_file_ || source_.starts_with("file:");
  input_->protocol_whitelist = av_strdup(file ? kFileProtocols : has_device() ? kCameraProtocols : kNetworkProtocols);

  const bool http = source_.starts_with("http://");
  const char* transport = has_device() && device_.inst.flags & QUORLAN_FLAG_MULTICAST         ? "udp_multicast"
                          : g_stream_switches.rtsp_over_tcp && source_.starts_with("rtsp://") ? "tcp"
                                                                                              : nullptr;
  AVDictionary* options = nullptr;
  if (transport && !http) av_dict_set(&options, "rtsp_transport", transport, 0);
  network_waits();
  // The prefix keeps a name with a colon in it from being taken for a protocol.
  int error = avformat_open_input(&input_, ((local_file_ ? "file:" : "") + source_).c_str(),
                                  http ? av_find_input_format("mjpeg") : nullptr, &options);
  av_dict_free(&options);
  if (error >= 0) {
    opened_at_ = platform::tick_ms();
    network_waits();
    error = avformat_find_stream_info(input_, nullptr);
  }
  if (error >= 0) {
    for (unsigned i = 0; i < input_->nb_streams && stream_index_ < 0; ++i) {
      AVStream& stream = *input_->streams[i];
      if (stream.codecpar->codec_type != AVMEDIA_TYPE_VIDEO) continue;
      if (!take_stream(stream)) break;
      stream_index_ = static_cast<int>(i);
    }
  }
  if (stream_index_ < 0) {
    USYS_LOG("CQuorlan::open, failed: %s", error < 0 ? media::error_text(error).c_str() : "no video");
    cleanup();
    return false;
  }
  for (unsigned i = 0; local_file_ && i < input_->nb_streams; ++i) {
    if (static_cast<int>(i) != stream_index_) input_->streams[i]->discard = AVDISCARD_ALL;
  }
  opened_ = true;
  return true;
}

// The first video stream, or none.
bool CQuorlan::take_stream(const AVStream& stream) {
  const AVCodecParameters& codec = *stream.codecpar;
  if (codec.format < 0 || !set_size(codec.width, codec.height)) return false;
  codec_.reset(avcodec_parameters_alloc());
  if (!codec_ || avcodec_parameters_copy(codec_.get(), &codec) < 0) return false;
  video_ = {codec_.get(), stream.time_base, stream.avg_frame_rate};
  if (!open_decoder()) return false;
  fourcc_ = codec_fourcc(codec.codec_id);
  if (!local_file_) return true;

  const AVRational time = stream.time_base, rate = stream.avg_frame_rate;
  const bool timed = time.num > 0 && time.den > 0 && stream.duration > 0;
  duration_ =
      static_cast<int>(timed ? av_rescale_rnd(stream.duration, int64_t{1000} * time.num, time.den, AV_ROUND_ZERO)
                             : std::max<int64_t>(input_->duration, 0) / 1000);
  start_time_ = input_->start_time == AV_NOPTS_VALUE ? 0 : input_->start_time;
  frame_interval_us_ = rate.num > 0 && rate.den > 0
                           ? std::clamp<int64_t>(av_rescale(1'000'000, rate.den, rate.num), 1, kLongestInterval)
                           : 40'000;
  return true;
}

bool CQuorlan::open_decoder() {
  const AVCodec* codec = avcodec_find_decoder(codec_->codec_id);
  if (!codec) {
    USYS_LOG("CQuorlan::thread_decode, avcodec_find_decoder failed");
    return false;
  }
  decoder_.reset(avcodec_alloc_context3(codec));
  if (!decoder_ || avcodec_parameters_to_context(decoder_.get(), codec_.get()) < 0) {
    USYS_LOG("CQuorlan::thread_decode, avcodec_alloc_context3 failed");
    return false;
  }
  decoder_->pkt_timebase = video_.time_base;
  // Threads for whole frames delay the picture, which matters only live.
  decoder_->thread_type = local_file_ ? FF_THREAD_FRAME | FF_THREAD_SLICE : FF_THREAD_SLICE;
  decoder_->thread_count = local_file_ && !paced_ ? 0 : kPacedThreads;
  if (const int error = avcodec_open2(decoder_.get(), codec, nullptr); error < 0) {
    USYS_LOG("CQuorlan::thread_decode, avcodec_open2 error = %d", error);
    decoder_.reset();
    return false;
  }
  return true;
}

void CQuorlan::cleanup() {
  USYS_LOG("CQuorlan::cleanup, enter");
  opened_ = false;
  stream_index_ = -1;
  decoder_.reset();
  if (input_) {
    USYS_LOG("CQuorlan::cleanup, avformat_close_input");
    limit_.farewell(kGoodbye);
    avformat_close_input(&input_);
  }
  USYS_LOG("CQuorlan::cleanup, leave");
}

void CQuorlan::network_waits() {
  limit_.begin(local_file_ ? media::WaitLimit::kForEver : kStalled);
}

// False: the size differs from the one that callers know, or is none they can be given.
bool CQuorlan::set_size(int64_t width, int64_t height) {
  const uint32_t bytes = dib_size(width, height);
  if (!bytes) return false;
  {
    std::lock_guard guard(frame_lock_);
    if (header_.biSizeImage) return header_.biWidth == width && header_.biHeight == height;
    header_.biWidth = static_cast<int32_t>(width);
    header_.biHeight = static_cast<int32_t>(height);
    header_.biBitCount = 24;
    header_.biSizeImage = bytes;
  }
  dark_.reset(static_cast<int32_t>(width), static_cast<int32_t>(height));
  return true;
}

Point32 CQuorlan::size() const {
  std::lock_guard guard(frame_lock_);
  return {header_.biWidth, header_.biHeight};
}

// Once, when nothing can come any more. Only push delivery is told.
void CQuorlan::end_notification() {
  if (!end_notified_.exchange(true) && delivery_.image) delivery_.image(nullptr, nullptr, delivery_.ctx);
}

bool CQuorlan::start_thread(std::thread& thread, void (CQuorlan::*body)()) {
  try {
    thread = std::thread(body, this);
    return true;
  } catch (const std::system_error& error) {
    USYS_LOG("CQuorlan, no thread: %s", error.what());
    return false;
  }
}

void CQuorlan::wake() {
  { std::lock_guard guard(sleep_lock_); }  // a sleeper has either seen the change or waits already
  changed_.notify_all();
}

void CQuorlan::sleep(int milliseconds) {
  const bool paused = paused_;
  std::unique_lock guard(sleep_lock_);
  changed_.wait_for(guard, std::chrono::milliseconds(milliseconds), [&] { return !running_ || paused_ != paused; });
}

std::atomic<int>* CQuorlan::setting(int id) {
  switch (id) {
    case QUORLAN_PARA_CHROME:
      return &grey_;
    case QUORLAN_PARA_VFLIP:
      return &vflip_;
    case QUORLAN_PARA_HFLIP:
      return &hflip_;
    case QUORLAN_PARA_NEGATIVE:
      return &negative_;
    default:
      return nullptr;
  }
}

HRESULT CQuorlan::set_window(int milliseconds) {
  if (local_file_ || !open_at_construction_ || stopped_) return E_UNEXPECTED;
  window_ = milliseconds;
  return S_OK;
}

void CQuorlan::pause(bool on) {
  paused_ = on;
  wake();
}

HRESULT CQuorlan::record(std::string path) {
  USYS_LOG("CQuorlan::record, %s", path.c_str());
  if (path.empty()) {
    recorder_.stop();
    queue_.put(PacketQueue::Kind::RecordEnd);
    return S_OK;
  }
  return local_file_ ? E_INVALIDARG : recorder_.request(std::move(path));
}

HRESULT CQuorlan::capture(QUORLAN_CAPTURE_CALLBACK done, void* ctx) {
  if (!(device_.inst.flags & QUORLAN_FLAG_STILL)) return E_NOTIMPL;
  const auto reactor = network_reactor();
  if (!reactor || stopped_) return E_UNEXPECTED;
  stills_->capture(reactor, platform::to_utf8(platform::until_zero(device_.network.address)), done, ctx);
  return S_OK;
}

void CQuorlan::on_para_changed(int id, int value) {
  std::lock_guard guard(para_lock_);
  if (delivery_.para) delivery_.para(id, value, delivery_.ctx);
  if (delivery_.event) delivery_.event(QUORLAN_EVENT_PARA, static_cast<uint32_t>(id), delivery_.ctx);
  if (delivery_.window) platform::post_message(delivery_.window, delivery_.message, QUORLAN_EVENT_PARA, id);
}

// What has come is still shown and recorded, but a slow caller must not hold the reactor up for long.
void CQuorlan::end_own_stream() {
  if (opened_) {
    queue_.put(PacketQueue::Kind::End);
    std::unique_lock guard(sleep_lock_);
    changed_.wait_for(guard, std::chrono::milliseconds(kLastPictures),
                      [&] { return decoded_all_ || paused_ || !running_; });
  }
  stop(true);
}

void CQuorlan::n2fnotify(ChannelEvent event, const ChannelEventData& data) {
  switch (event) {
    case ChannelEvent::Added:
      USYS_LOG("n2fnotify, start");
      break;
    case ChannelEvent::Closed: {
      USYS_LOG("n2fnotify, close");
      bool own;
      {
        std::lock_guard control(control_lock_);  // a start that still learns its channel's id
        own = channel_ && channel_ == data.id;
      }
      if (own) end_own_stream();
      break;
    }
    case ChannelEvent::Connected:
      USYS_LOG("n2fnotify, connect, addr = %s, port = %hu", data.address.c_str(), data.port);
      break;
    case ChannelEvent::Statistics:
      break;
    default:
      USYS_LOG("n2fnotify, unknown, ev = %u", static_cast<unsigned>(event));
  }
}

}  // namespace quorlan
