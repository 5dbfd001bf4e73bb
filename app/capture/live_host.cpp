#include "app/capture/live_host.h"

namespace {

CameraContext g_context;
constexpr uint32_t kStates = kFlagRecording | kFlagSnapPending | kFlagTimeLapse | kFlagBroadcasting | kFlagDarkField;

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

void SetCameraFlag(bool on, uint32_t bit) {
  const uint32_t states = bit & kStates;
  g_context.mask = on ? g_context.mask | states : g_context.mask & ~states;
  camera_pane().OnCameraFlags(on, bit);
  for (CameraListener* const listener : g_listeners) listener->OnCameraFlags(on, bit);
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
void set_live_host(LiveHost* window) {
  g_window = window ? window : &g_no_window;
}
