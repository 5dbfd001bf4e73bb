#include "dovrin/session.h"

#include <algorithm>
#include <utility>

#include "lintavo/lintavo.h"
#include "platform/clock.h"
#include "platform/memory.h"

namespace dovrin {
namespace {

constexpr uint64_t kLeastBytes = 64 << 20, kMostBytes = 1 << 30;  // of frames that wait for the disk or the window
// So many live frames behind a request: the still got lost, as when the camera was restarted.
constexpr int kFramesBeforeStill = 30;
constexpr size_t kRateFrames = 64;
constexpr uint64_t kRateTime = 3000;  // ms

uint64_t frame_memory() {
  return std::clamp(platform::memory_available() / 4, kLeastBytes, kMostBytes);
}

}  // namespace

Session::Session(DovrinHandle h, platform::WindowId w, DovrinDeviceInfo i)
    : handle(h),
      window(w),
      info(std::move(i)),
      picture(w),
      memory_(frame_memory()),
      pool_(std::make_shared<FramePool>(memory_)) {
  overlay.clarity = picture.clarity;
  overlay.geo = marker_get_markergeo();
  overlay.txt = marker_get_markertxt();
}

Session::~Session() {
  put_hook({});
  if (source) source->stop();
  recorder.stop();
  broadcaster.stop();
  picture.stop();
  for (const uint32_t number : {UM_NEW_FRAME, UM_PICTURE, UM_CAMERA_EVENT, UM_CAPTURE_STATE, UM_VIDEO_SIZE_CHANGED,
                                UM_TRIGGER_PROGRESS, UM_STILL_READY})
    platform::drop_messages(window, number);
}

bool Session::open() {
  using Open = std::unique_ptr<Source> (*)(const DovrinDeviceInfo&, Sink&);
  const Open open = info.kind == kSourceNative  ? open_native
                    : info.kind == kSourceVideo ? open_video
                    : info.kind == kSourceNone  ? nullptr
                                                : open_network;
  source = open ? open(info, *this) : nullptr;
  return source != nullptr;
}

HRESULT Session::start(const DovrinStartFlags& flags) {
  if (std::exchange(started_, true)) return E_UNEXPECTED;
  picture.start();
  state_ = kStateRunning;
  const HRESULT result = source->start(flags);
  if (failed(result)) state_ = kStateStopped;
  return result;
}

void Session::set_state(DovrinState wanted) {
  DovrinState now = state_;
  if (now == kStateEnd && wanted == kStateRunning) return reopen(0, kStateRunning);
  const bool pauses = now == kStateRunning && wanted == kStatePaused;
  if (!pauses && !(now == kStatePaused && wanted == kStateRunning)) return;
  if (pauses) {
    paused_since_ = platform::tick_ms();
  } else {  // the pause counts in no frame rate
    const uint64_t time = platform::tick_ms(), pause = time - paused_since_;
    paused_ms_ += pause;
    const std::lock_guard guard(lock_);
    for (uint64_t& frame : times_) frame = std::min(frame + pause, time);
  }
  source->pause(pauses);
  state_.compare_exchange_strong(now, wanted);  // unless it has just ended
}

// A file that plays can't go to its very start, and one that stands would not show the new place: they are opened anew.
void Session::seek(int64_t position) {
  const DovrinState now = state_;
  if (now == kStateRunning && position > 0) {
    source->seek(position);
  } else if (now != kStateStopped) {
    reopen(position, now == kStatePaused ? kStatePaused : kStateRunning);
  }
}

void Session::reopen(int64_t position, DovrinState state) {
  if (!source->reopen(position, state == kStatePaused)) return;
  {
    const std::lock_guard guard(lock_);
    times_.clear();
  }
  state_ = state;
  if (failed(source->start({}))) state_ = kStateStopped;
}

void Session::notify(int event) {
  const bool over = info.kind == kSourceNetwork ? event == -1 : event >= static_cast<int>(ZENTRIX_EVENT_ERROR);
  if (over && state_ == kStateStopped) source->stream_lost();
}

void Session::put_trigger(TriggerMode mode) {
  const bool on = mode != TriggerMode::Video;
  // A video frame that still waits must not pass for the first triggered one.
  if (!trigger_.exchange(on) && on) platform::drop_messages(window, UM_NEW_FRAME);
}

// ---- Frames

FramePtr Session::take_free(size_t pixels, size_t raw) {
  FramePtr frame = pool_->take(pixels, raw);
  if (!frame && trigger_) event(kEventFrameLost, 0);
  return frame;
}

void Session::deliver(FramePtr frame) {
  if (info.kind != kSourceFile) frame->facts.came = std::chrono::system_clock::now();
  frame->facts.calibration = calibration(*frame);
  frame->came = std::chrono::steady_clock::now();
  frame->paused = std::chrono::milliseconds(paused_ms_);
  if (frame->still) {
    const std::lock_guard guard(lock_);
    still_ = std::move(frame);
    if (std::exchange(still_wanted_, false)) post(UM_STILL_READY);
    return;
  }
  ++count_;
  bool stacked = false;
  {
    const std::lock_guard guard(hook_lock_);
    if (hook_) hook_(frame->view());
    stacked = stacked_ && stacked_->shows;
  }
  recorder.push(frame);
  broadcaster.push(frame);
  if (!stacked) picture.put(frame);
  announce(std::move(frame));
}

double Session::calibration(const Frame& frame) const {
  return frame.coarse > 0 ? magnification_ / frame.coarse : 0;
}

void Session::announce(FramePtr frame) {
  const uint64_t now = platform::tick_ms();
  std::unique_lock lock(lock_);
  times_.push_back(now);
  // Of the last seconds: after a change to long exposures the former frames would count for minutes.
  while (times_.size() > kRateFrames || (times_.size() > 2 && now - times_.front() > kRateTime)) times_.pop_front();
  const bool still_lost = still_wanted_ && ++frames_since_snap_ > kFramesBeforeStill;
  // In video mode the window finds the newest frame. With a trigger each has its own message: none may be missed.
  const bool merged = !trigger_;
  const bool post_it = !merged || !std::exchange(announced_, true);
  newest_ = frame;
  lock.unlock();
  if (still_lost) still_failed();
  if (!post_it) return;
  if (merged) frame.reset();
  platform::post_call(window, [h = handle, frame = std::move(frame)] {
    if (Session* const s = session(h)) s->take_announced(frame);
  });
  post(UM_NEW_FRAME);
}

void Session::take_announced(FramePtr frame) {
  const std::lock_guard guard(lock_);
  if (!frame) {
    announced_ = false;
    frame = newest_;
  }
  current_.swap(frame);  // the former one is given back outside the lock
}

FramePtr Session::current(bool still) {
  const std::lock_guard guard(lock_);
  return still ? still_ : current_ ? current_ : newest_;
}

bool Session::set_size(uint32_t size, bool still) {
  const bool taken = source->set_size(size, still);
  if (taken && !still) reset();
  return taken;
}

void Session::reset() {
  const std::lock_guard guard(lock_);
  newest_.reset();
  current_.reset();
  times_.clear();
}

double Session::rate() const {
  const std::lock_guard guard(lock_);
  if (times_.size() < 2 || platform::tick_ms() - times_.back() > kRateTime) return 0;
  const uint64_t time = times_.back() - times_.front();
  return time ? 1000.0 * static_cast<double>(times_.size() - 1) / static_cast<double>(time) : 0;
}

bool Session::snap() {
  {
    const std::lock_guard guard(lock_);
    if (still_wanted_) return false;
    still_wanted_ = true;
    frames_since_snap_ = 0;
    still_.reset();
  }
  if (state_ == kStateRunning && source->snap()) return true;
  const std::lock_guard guard(lock_);
  still_wanted_ = false;
  return false;
}

void Session::still_failed() {
  const std::lock_guard guard(lock_);
  if (std::exchange(still_wanted_, false)) post(UM_STILL_READY);
}

DovrinShow Session::put_hook(DovrinHook hook) {
  const std::shared_ptr<Stacked> stacked = hook ? std::make_shared<Stacked>() : nullptr;
  if (stacked) stacked->picture = &picture;
  std::shared_ptr<Stacked> former = stacked;
  {
    const std::lock_guard guard(hook_lock_);
    hook_.swap(hook);
    stacked_.swap(former);
  }
  if (former) {
    const std::lock_guard guard(former->lock);
    former->picture = nullptr;
  }
  if (!stacked) return [](const PackedDib&) {};
  return [stacked](const PackedDib& image) {
    const std::lock_guard guard(stacked->lock);
    if (!stacked->picture) return;
    stacked->shows = true;
    stacked->picture->put(image);
  };
}

// ---- Recording

RecordPlan Session::plan(RecordPlan::Kind kind, const QString& target) {
  RecordPlan p{.kind = kind, .target = target.toStdString()};
  p.raw = kind == RecordPlan::kSer && keep_raw;
  p.grey = source->grey();
  p.rate = rate();
  p.info.model = info.name.toStdString();
  return p;
}

bool Session::record(const QString& path, uint32_t seconds, uint32_t frames, QString& error) {
  const bool video = path.endsWith(".avi", Qt::CaseInsensitive);
  RecordPlan p = plan(video ? RecordPlan::kAvi : RecordPlan::kSer, path);
  p.seconds = seconds;
  p.frames = frames;
  return start_recorder(recorder, std::move(p), error);
}

bool Session::broadcast(const QString& url, QString& error) {
  return start_recorder(broadcaster, plan(RecordPlan::kStream, url), error);
}

bool Session::start_recorder(Recorder& which, RecordPlan p, QString& error) {
  if (state_ == kStateStopped || state_ == kStateEnd) {
    error = lintavo_string("ids_dovrin_ended");
    return false;
  }
  overlay_changed();
  return which.start(
      std::move(p), memory_ / 2,
      [this, &which](const QString& failure) {
        if (failure.isEmpty()) return post(UM_CAPTURE_STATE, kCaptureAtLimit);
        const char* const what = which.plan().kind == RecordPlan::kStream ? "ids_dovrin_sendbroken"
                                 : which.frames()                         ? "ids_dovrin_recordbroken"
                                                                          : "ids_dovrin_norecording";
        platform::post_message(window, UM_CAPTURE_STATE, kCaptureFailed, 0, lintavo_string(what) + '\n' + failure);
      },
      error);
}

void Session::stop_recorder(Recorder& which) {
  which.stop();
  pool_->trim();
}

void Session::overlay_changed() {
  picture.measure = overlay.txt.show_clarity;
  for (Recorder* r : {&recorder, &broadcaster})  // a copy for each thread
    r->put_overlay(marker_get_captureafter() ? std::make_shared<const Overlay>(overlay) : nullptr);
  platform::post_latest(window, UM_PICTURE);
}

// ---- Dark field

bool Session::capture_dark(int frames) {
  IDfc* const engine = source->dark_field();
  if (!engine) return false;
  // On the thread that renders, with the engine's lock held. With an image: that is the end.
  const int result = engine->Capture(
      frames,
      [](void* ctx, int done, int wanted, const uint8_t* image, int, int) {
        const auto& self = *static_cast<Session*>(ctx);
        self.post(UM_TRIGGER_PROGRESS, image ? 0 : static_cast<uintptr_t>(done), image ? 0 : wanted);
      },
      this);
  return result == 1;
}

// ---- What the source tells

void Session::event(int code, intptr_t value) {
  post(UM_CAMERA_EVENT, static_cast<uintptr_t>(code), value);
}
void Session::size_changed() {
  post(UM_VIDEO_SIZE_CHANGED, 1);
}
void Session::ended(DovrinState state) {
  state_ = state;
  still_failed();
  for (Recorder* r : {&recorder, &broadcaster})
    if (r->running()) r->end(lintavo_string("ids_dovrin_ended"));
}

}  // namespace dovrin
