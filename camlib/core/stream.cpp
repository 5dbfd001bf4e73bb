// Start, stop and restart of the stream.
#include <algorithm>

#include "camlib/core/base_impl.h"
#include "camlib/core/binning.h"
#include "camlib/log/debug_log.h"
#include "camlib/log/guarded.h"

namespace {

std::optional<OclTarget> target_of(const ZentrixSharedTexture* pair) {
  if (!pair || !pair->device || !pair->texture) return {};
  return OclTarget{*pair->device, *pair->texture};
}

}  // namespace

HRESULT BaseImpl::Start(const ZentrixStart& how) {
  if (started_) return E_UNEXPECTED;
  if (in_callback()) return RPC_E_WRONG_THREAD;
  std::lock_guard life(life_);
  if (const HRESULT refused = check_texture(how.texture); failed(refused)) return refused;
  if (started_.exchange(true)) return E_UNEXPECTED;
  if (guarded(E_FAIL, [&] { return begin_stream(how); }) == S_OK) return S_OK;
  stop();
  return E_FAIL;
}

HRESULT BaseImpl::begin_stream(const ZentrixStart& how) {
  if (usb_backend().has_bus() && !helper_->has(ZENTRIX_FLAG_NO_LOAD_WATCHER)) load_watcher_.emplace();
  frame_rate_.reset();

  pushes_ = how.data || how.frame;
  const bool pulls = !pushes_ && (how.event || how.window);
  {
    std::lock_guard guard(callback_lock_);
    data_ = {how.data, how.ctx};
    frame_ = {how.frame, how.ctx};
    buffer_ = {how.buffer, how.ctx};
    event_ = {how.event, how.event_ctx};
    window_ = how.event ? 0 : how.window;
    message_ = how.message;
    temp_tint_ = {};
    wb_gain_ = {};
    if (pulls) exposure_ = chrome_ = {};
  }
  bool ok = true;
  for (CameraBuffer& slot : slots_) {
    if (slot.buffer) continue;
    slot.buffer = platform::big_block(helper_->info().max_frame);
    slot.capacity = slot.buffer ? helper_->info().max_frame : 0;
    ok = ok && slot.buffer;
  }
  {
    std::lock_guard guard(lock_);
    paused_ = how.paused;
    if (pulls) {
      pull_bytes_ = largest_picture();
      free_pictures_.resize(slots_.size());
    }
  }
  isp_put_ae_rect_shown(helper_->pipeline().get(), false);
  helper_->put_SharedTexture(target_of(how.texture));
  return ok ? OpenCamera(true, false) : E_FAIL;
}

HRESULT BaseImpl::Stop() {
  if (in_callback()) return RPC_E_WRONG_THREAD;
  std::lock_guard life(life_);
  stop();
  return S_OK;
}

void BaseImpl::stop() {
  StopThreads();
  if (helper_->usb().is_opened()) {
    guarded([this] { helper_->StopCooling(); });
    guarded([this] { helper_->StopSensor(); });
  }
  helper_->put_SharedTexture({});
  load_watcher_.reset();
  pushed_ = {};
  {
    std::lock_guard guard(lock_);
    free_pictures_.clear();
    ready_.clear();
    stills_.clear();
    taken_.clear();
    snaps_.clear();
    pull_bytes_ = 0;
  }
  {
    std::lock_guard guard(callback_lock_);  // what they point to may be gone from now on
    data_ = {};
    frame_ = {};
    buffer_ = {};
    event_ = {};
    window_ = 0;
  }
  started_ = false;
}

// open: the camera itself too, else only the threads. keep_roi: the region has just been set.
HRESULT BaseImpl::OpenCamera(bool open, bool keep_roi) {
  stop_.reset();
  {
    std::lock_guard guard(lock_);
    snaps_.clear();
    triggers_ = 0;
    error_kind_ = ZENTRIX_GRAB_OK;
    none_since_ = 0;
    filled_.clear();
    free_.clear();
    for (CameraBuffer& slot : slots_) free_.push_back(&slot);
  }
  if (open) {
    const bool ok = helper_->Open() && helper_->StartSensor(preview_) && helper_->pipeline();
    debug_log(2, "OpenCamera, %s", ok ? "ok" : "failed");
    if (!ok) return E_FAIL;
    helper_->StartPipeline();
  }
  CEzusb& usb = helper_->usb();
  if (!keep_roi && usb.requested_roi() != RawRect{}) usb.mark_roi_pending();
  helper_->SendRectsToIsp();
  reset_dark_field();
  {
    std::lock_guard guard(lock_);
    run_ = Run::Running;
    grab_result_ = 0;
  }
  const bool delivers = get(data_) || get(frame_) || get(event_) || window_;
  const bool run = guarded([&] {
    grab_ = std::thread(&BaseImpl::grab_thread, this);
    if (delivers) delivery_ = std::thread(&BaseImpl::delivery_thread, this);
  });
  if (!run) StopThreads();
  return run ? S_OK : E_FAIL;
}

void BaseImpl::StopThreads() {
  {
    std::unique_lock lock(lock_);
    run_ = Run::Stopped;
    triggers_ = 0;
    stop_.set();
    if (guest_abort_) guest_abort_->set();
    changed_.notify_all();
  }
  if (grab_.joinable()) grab_.join();
  if (delivery_.joinable()) delivery_.join();
  isp_drop_uploaded(helper_->pipeline().get());
  std::unique_lock lock(lock_);
  changed_.wait(lock, [this] { return guests_ == 0; });
  std::ranges::move(ready_, std::back_inserter(free_pictures_));
  ready_.clear();
  stills_.clear();
}

HRESULT BaseImpl::while_stopped(const std::function<void()>& change) {
  if (started_) return E_UNEXPECTED;
  if (in_callback()) return RPC_E_WRONG_THREAD;
  std::lock_guard life(life_);
  if (started_) return E_UNEXPECTED;
  change();
  return S_OK;
}

HRESULT BaseImpl::restart(const std::function<HRESULT()>& change, Restart how) {
  if (in_callback()) return RPC_E_WRONG_THREAD;
  std::lock_guard life(life_);
  if (started_) StopThreads();
  return guarded(E_FAIL, [&] {
    const HRESULT changed = change();
    if (started_) {
      const HRESULT runs = OpenCamera(how == Restart::Camera, how == Restart::NewRegion);
      return failed(runs) ? runs : changed;
    }
    reset_dark_field();
    return changed;
  });
}

void BaseImpl::fail_stream() {
  {
    std::lock_guard guard(lock_);
    if (grab_result_ >= 0) grab_result_ = kGrabFailed;
    changed_.notify_all();
  }
  arrived_.set();
}

// It works on pictures as they come out.
void BaseImpl::reset_dark_field() {
  const RawRect roi = helper_->usb().requested_roi();
  const int factor = binning_ & 0x7F;
  const auto dark = dark_field();
  if (dark)
    dark->reset(binned(roi.empty() ? size().width : roi.width(), factor),
                binned(roi.empty() ? size().height : roi.height(), factor));
}

HRESULT BaseImpl::Pause(int pause) {
  std::lock_guard guard(lock_);
  paused_ = pause != 0;
  none_since_ = 0;
  changed_.notify_all();
  return S_OK;
}

HRESULT BaseImpl::Trigger(uint16_t count) {
  if (helper_->has(ZENTRIX_FLAG_TRIGGER_SINGLE) && count > 1) return E_INVALIDARG;
  if (!started_ || !helper_->IsTriggerMode()) return E_UNEXPECTED;
  if (helper_->has(ZENTRIX_FLAG_TRIGGER)) return helper_->usb().SoftTrigger(count);
  Flush();
  std::lock_guard guard(lock_);
  triggers_ = count == 0xFFFF ? INT32_MAX : count;
  changed_.notify_all();
  return S_OK;
}

// ---- On the graphics processor

HRESULT BaseImpl::check_texture(const ZentrixSharedTexture* pair) const {
  if (!pair) return S_OK;
  if (!ocl_api()) return E_NOTIMPL;
  const std::optional<OclTarget> target = target_of(pair);
  return target && target->fits(size().width, size().height) ? S_OK : E_INVALIDARG;
}

HRESULT BaseImpl::put_SharedTexture(const ZentrixSharedTexture* pair) {
  if (const HRESULT refused = check_texture(pair); failed(refused)) return refused;
  const auto change = [&] {
    if (!started_) return S_OK;  // each start brings its own
    helper_->StopSensor();
    const HRESULT refused = check_texture(pair);  // the size may be another one by now
    if (succeeded(refused)) helper_->put_SharedTexture(target_of(pair));
    return refused;
  };
  return restart(change, Restart::Camera);
}

bool BaseImpl::get_OclActive() {
  return isp_ocl_active(helper_->pipeline().get());
}

bool BaseImpl::RunOclFrame() {
  const Inside inside(*this);
  return guarded(false, [this] { return isp_run_ocl(helper_->pipeline().get()); });
}
