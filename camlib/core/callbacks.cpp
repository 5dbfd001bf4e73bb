#include "camlib/core/callbacks.h"

namespace {
// The innermost CameraCallbacks::Inside of this thread. With initial-exec, the variable lies in the memory that each
// thread has from its start. Otherwise a loaded library gets the variable's memory only when a thread first uses it,
// and the thread sanitizer reports races there.
[[gnu::tls_model("initial-exec")]] thread_local const void* t_inside = nullptr;
}  // namespace

CameraCallbacks::Inside::Inside(const CameraCallbacks& camera, bool grabs)
    : camera_(camera), grabs_(grabs), outer_(static_cast<const Inside*>(t_inside)) {
  t_inside = this;
}
CameraCallbacks::Inside::~Inside() {
  t_inside = outer_;
}

bool CameraCallbacks::inside() const {
  for (auto i = static_cast<const Inside*>(t_inside); i; i = i->outer_)
    if (&i->camera_ == this) return true;
  return false;
}
bool CameraCallbacks::on_grab_thread() const {
  for (auto i = static_cast<const Inside*>(t_inside); i; i = i->outer_)
    if (&i->camera_ == this && i->grabs_) return true;
  return false;
}

void CameraCallbacks::begin(const ZentrixStart& how) {
  data.put(how.data, how.ctx);
  frame.put(how.frame, how.ctx);
  buffer.put(how.buffer, how.ctx);
  event.put(how.event, how.event_ctx);
  message_ = how.message;
  window_ = how.event ? 0 : how.window;
  temp_tint.clear();
  wb_gain.clear();
  if (how.data || how.frame || !(how.event || how.window)) return;
  exposure.clear();
  chrome.clear();
}

void CameraCallbacks::end() {
  data.clear();
  frame.clear();
  buffer.clear();
  event.clear();
  window_ = 0;
}

void CameraCallbacks::raise(uint32_t what) const {
  if (const platform::WindowId window = window_)
    platform::post_message(window, message_, what);
  else
    call(event, what);
}

void CameraCallbacks::OnExposure() {
  raise(ZENTRIX_EVENT_EXPOSURE);
  call(exposure);
}
void CameraCallbacks::OnTempTint(int temperature, int tint) {
  const auto once = temp_tint.take();
  raise(ZENTRIX_EVENT_TEMPTINT);
  call(once, temperature, tint);
}
void CameraCallbacks::OnWhiteBalanceGain(const std::array<int32_t, 3>& gains) {
  const auto once = wb_gain.take();
  raise(ZENTRIX_EVENT_WBGAIN);
  call(once, gains.data());
}
void CameraCallbacks::OnChrome() {
  raise(ZENTRIX_EVENT_CHROME);
  call(chrome);
}
void CameraCallbacks::OnBlackBalance(const std::array<uint16_t, 3>& levels) {
  const auto once = black.take();
  raise(ZENTRIX_EVENT_BLACK);
  call(once, levels.data());
}
void CameraCallbacks::OnHistogram(const std::array<std::array<float, 256>, 4>& bins) {
  call(histogram, bins[0].data(), bins[1].data(), bins[2].data(), bins[3].data());
}
void CameraCallbacks::OnRawHistogram(const uint32_t* counts, unsigned depth) {
  call(raw_histogram, counts, depth);
}
