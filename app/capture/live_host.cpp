#include "app/capture/live_host.h"

#include <utility>

namespace {

CameraContext g_context;

PaneHost g_no_pane;
LiveHost g_no_window;
PaneHost* g_pane = &g_no_pane;
LiveHost* g_window = &g_no_window;
std::vector<CameraListener*> g_listeners;

}  // namespace

const CameraContext& camera_context() {
  return g_context;
}

void AttachCamera(const CameraContext& context) {
  camera_pane().Detach();
  for (CameraListener* const listener : g_listeners) listener->Detach();
  g_context = context;
  camera_pane().SetCamera();
  for (CameraListener* const listener : g_listeners) listener->SetCamera();
}

void SetCameraFlag(bool on, CameraFlag flag) {
  const uint32_t before = std::exchange(g_context.mask, on ? g_context.mask | flag : g_context.mask & ~flag);
  if (g_context.mask == before) return;
  camera_pane().OnCameraFlags();
  live_host().OnCameraFlags();
}

bool camera_is_taken() {
  return g_context.mask & (kFlagSnapPending | kFlagTimeLapse | kFlagBatch);
}

void tell_camera(Notice notice) {
  camera_pane().OnNotice(notice);
  for (CameraListener* const listener : g_listeners) listener->OnNotice(notice);
}

CameraListener::CameraListener() {
  g_listeners.push_back(this);
}
CameraListener::~CameraListener() {
  std::erase(g_listeners, this);
}

PaneHost& camera_pane() {
  return *g_pane;
}
void set_camera_pane(PaneHost* pane) {
  g_pane = pane ? pane : &g_no_pane;
}
LiveHost& live_host() {
  return *g_window;
}
const LiveGeometry& LiveHost::geometry() const {
  static const LiveGeometry none;
  return none;
}
const LiveGeometry& live_geometry() {
  return live_host().geometry();
}
void set_live_host(LiveHost* window) {
  g_window = window ? window : &g_no_window;
}
