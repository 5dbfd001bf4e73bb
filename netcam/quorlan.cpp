// The exported functions, and everything that starts and stops with the library.
extern "C" {
#include <libavformat/avformat.h>
}
#include <algorithm>

#include "netcam/core/camera_table.h"
#include "netcam/core/ffmpeg_source.h"
#include "netcam/core/network.h"
#include "netcam/core/own_stack.h"
#include "netcam/core/stream.h"
#include "netcam/include/iquorlan.h"
#include "netcam/usys/usys_log.h"
#include "netcam/usys/usys_net.h"
#include "platform/mutex.h"
#include "platform/text.h"

using namespace quorlan;

namespace {

// The log levels of the media library for the levels of Quorlan_put_Dbgview: 0 logs nothing, 1 errors and warnings, 2
// everything.
constexpr int kMediaLevels[] = {AV_LOG_QUIET, AV_LOG_WARNING, AV_LOG_TRACE};

std::atomic<bool> g_with_network = true;
platform::Mutex g_lifecycle;  // makes calls of Quorlan_Init and Quorlan_Fini wait for each other
int g_started = 0;

CQuorlan* stream_of(HQuorlan handle) {
  return static_cast<CQuorlan*>(handle);
}
std::string text_of(const char16_t* text) {
  return text ? platform::to_utf8(text) : std::string();
}

void ffmpeg_log_callback(void*, int level, const char* format, va_list arguments) {
  if ((level & 0xFF) > av_log_get_level() || platform::log_level() < kLogLevel) return;
  char line[2052];
  vsnprintf(line, sizeof line, format, arguments);
  USYS_LOG("ffmpeg: %s", line);
}

// Opens a camera that is in the table of cameras. Only this function uses the stream URL that a camera announces, and
// it refuses all URLs that a camera's video can't have.
HQuorlan open_camera(const std::string& serial) {
  const auto table = device_table();
  const auto device = table && serial.starts_with("qz") ? table->find(serial) : std::nullopt;
  if (!device || !is_camera_url(device->stream)) return nullptr;
  auto* stream = new CQuorlan(device->stream, &*device);
  stream->add_ref();
  return stream;
}

HQuorlan open_source(const std::string& source) {
  const auto table = device_table();
  if (source.empty() || (table && table->find(source))) return nullptr;
  usys_smartptr<CQuorlan> stream = make_counted<CQuorlan>(source, nullptr);
  if (!stream->opened()) return nullptr;
  stream->add_ref();
  return stream.get();
}

// Returns whether the settings are a fixed address and a mask with which the camera can still be reached.
bool is_fixed_address(const QuorlanNetwork& network) {
  const auto parse = [](const auto& text) {
    return usys_parse_ipv4(platform::to_utf8(platform::until_zero({text, std::size(text)})));
  };
  const auto address = parse(network.address), mask = parse(network.mask);
  if (!address || !mask || (network.gateway[0] && !parse(network.gateway))) return false;
  const uint32_t hosts = ~*mask, host = *address & hosts, net = *address >> 24;
  return *mask != 0 && (hosts & (hosts + 1)) == 0 && net != 0 && net < 224 && host != 0 && host != hosts;
}

HRESULT put_setting(HQuorlan handle, int id, int value) {
  if (!handle) return E_INVALIDARG;
  *stream_of(handle)->setting(id) = value;
  return S_OK;
}
HRESULT get_setting(HQuorlan handle, int id, int* value) {
  if (!handle) return E_INVALIDARG;
  if (!value) return E_POINTER;
  *value = *stream_of(handle)->setting(id);
  return S_OK;
}

}  // namespace

void Quorlan_PriFlag(uint32_t value, uint32_t mask) {
  if (mask & QUORLAN_SWITCH_RTSP_OVER_TCP) g_stream_switches.rtsp_over_tcp = value & QUORLAN_SWITCH_RTSP_OVER_TCP;
  if (mask & QUORLAN_SWITCH_NETWORK) g_with_network = value & QUORLAN_SWITCH_NETWORK;
  if (mask & QUORLAN_SWITCH_OWN_STACK) g_stream_switches.own_stack = value & QUORLAN_SWITCH_OWN_STACK;
}

void Quorlan_Init(QUORLAN_DEVICE_LIST_CALLBACK changed, void* ctx) {
  const platform::Lock guard(g_lifecycle);
  if (++g_started != 1) return;
  const bool with_network = g_with_network;
  av_log_set_callback(ffmpeg_log_callback);  // FFmpeg's own callback would print logins
  av_log_set_level(with_network ? AV_LOG_TRACE : AV_LOG_QUIET);
  avformat_network_init();
  if (!with_network) return;
  network_start(changed, ctx);
  if (g_stream_switches.own_stack) own_stack_start();
}

void Quorlan_Fini() {
  const platform::Lock guard(g_lifecycle);
  if (g_started == 0 || --g_started != 0) return;
  own_stack_stop();
  network_stop();
}

HRESULT Quorlan_put_Dbgview(int level) {
  if (level >= 0 && level <= 2) av_log_set_level(kMediaLevels[level]);
  return S_OK;
}

HRESULT Quorlan_get_Dbgview(int* level) {
  if (!level) return E_POINTER;
  const int media = av_log_get_level();
  *level = media < -7 ? 0 : media < 25 ? 1 : 2;
  return S_OK;
}

uint32_t Quorlan_Enum(QuorlanInst* list) {
  const auto table = device_table();
  if (!list || !table) return 0;
  const std::vector<QuorlanInst> cameras = table->list();
  if (cameras.size() > QUORLAN_MAX_CAMERAS) return 0;
  std::copy(cameras.begin(), cameras.end(), list);
  return static_cast<uint32_t>(cameras.size());
}

QuorlanInst Quorlan_get_Inst_BySn(const char16_t* serial) {
  const auto table = device_table();
  const auto device = table ? table->find(text_of(serial)) : std::nullopt;
  return device ? device->inst : QuorlanInst{};
}

HRESULT Quorlan_get_Network(const char16_t* serial, QuorlanNetwork* network) {
  if (!network) return E_POINTER;
  const auto table = device_table();
  const auto device = table ? table->find(text_of(serial)) : std::nullopt;
  if (!device) return E_INVALIDARG;
  *network = device->network;
  return S_OK;
}

HRESULT Quorlan_put_Network(const char16_t* serial, QuorlanNetwork network) {
  const auto table = device_table();
  if (!table || !table->find(text_of(serial)) || !(network.dhcp || is_fixed_address(network))) return E_INVALIDARG;
  put_network(text_of(serial), network);
  return S_OK;
}

HRESULT Quorlan_put_Para_BySn(const char16_t* serial, int id, int value) {
  const auto table = device_table();
  return table && table->put_para(text_of(serial), id, value) ? S_OK : E_INVALIDARG;
}

HRESULT Quorlan_get_Para_BySn(const char16_t* serial, int id, int* value) {
  if (!value) return E_POINTER;
  const auto table = device_table();
  const auto known = table ? table->get_para(text_of(serial), id) : std::nullopt;
  if (!known) return E_INVALIDARG;
  *value = *known;
  return S_OK;
}

HQuorlan Quorlan_Open(const char16_t* id) {
  const std::string source = text_of(id);
  if (!id || source == "0") return Quorlan_Open_ByIndex(0);
  return source.starts_with("qz") ? open_camera(source) : open_source(source);
}

HQuorlan Quorlan_Open_ByIndex(uint32_t index) {
  QuorlanInst cameras[QUORLAN_MAX_CAMERAS];
  if (index >= Quorlan_Enum(cameras)) return nullptr;
  return open_camera(text_of(cameras[index].serial));
}

QuorlanInst Quorlan_get_Inst(HQuorlan handle) {
  return handle ? stream_of(handle)->device().inst : QuorlanInst{};
}

HRESULT Quorlan_Stop(HQuorlan handle) {
  return handle ? stream_of(handle)->stop() : E_INVALIDARG;
}

void Quorlan_Close(HQuorlan handle) {
  if (!handle) return;
  CQuorlan* stream = stream_of(handle);
  USYS_LOG("CQuorlan::close, enter, ref = %d", stream->ref_count());
  stream->stop();
  [[maybe_unused]] const int left = stream->release();
  USYS_LOG("CQuorlan::close, leave, ref = %d", left);
}

HRESULT Quorlan_StartPushMode(HQuorlan handle, QUORLAN_IMAGE_CALLBACK image, QUORLAN_PARA_CALLBACK para, void* ctx) {
  return handle && image ? handle->StartPushMode(image, para, nullptr, ctx) : E_INVALIDARG;
}

HRESULT Quorlan_StartPullModeWithWndMsg(HQuorlan handle, platform::WindowId window, uint32_t message) {
  return handle && window ? handle->StartPullModeWithWndMsg(window, message) : E_INVALIDARG;
}

HRESULT Quorlan_StartPullModeWithCallback(HQuorlan handle, QUORLAN_EVENT_CALLBACK event, void* ctx) {
  return handle && event ? handle->StartPullModeWithCallback(event, ctx) : E_INVALIDARG;
}

HRESULT Quorlan_PullImage(HQuorlan handle, void* buffer, int bits, int* width, int* height) {
  const bool valid = buffer ? bits == 8 || bits == 24 || bits == 32 : width && height;
  return handle && valid ? handle->PullImage(buffer, bits, width, height) : E_INVALIDARG;
}

HRESULT Quorlan_put_Para(HQuorlan handle, int id, int value) {
  if (!handle) return E_INVALIDARG;
  CQuorlan& stream = *stream_of(handle);
  if (stream.setting(id)) return put_setting(handle, id, value);
  if (id == QUORLAN_PARA_RECONNECT) return stream.set_reconnect_ms(value);
  const auto table = stream.has_device() ? device_table() : nullptr;
  return table && table->put_para(stream.serial(), id, value) ? S_OK : E_UNEXPECTED;
}

HRESULT Quorlan_get_Para(HQuorlan handle, int id, int* value) {
  if (!handle) return E_INVALIDARG;
  if (!value) return E_POINTER;
  const CQuorlan& stream = *stream_of(handle);
  if (stream_of(handle)->setting(id)) return get_setting(handle, id, value);
  if (id == QUORLAN_PARA_RECONNECT) {
    *value = stream.reconnect_ms();
    return S_OK;
  }
  const auto table = stream.has_device() ? device_table() : nullptr;
  const auto known = table ? table->get_para(stream.serial(), id) : std::nullopt;
  if (!known) return E_UNEXPECTED;
  *value = *known;
  return S_OK;
}

HRESULT Quorlan_put_Chrome(HQuorlan handle, int on) {
  return put_setting(handle, QUORLAN_PARA_CHROME, on);
}
HRESULT Quorlan_get_Chrome(HQuorlan handle, int* on) {
  return get_setting(handle, QUORLAN_PARA_CHROME, on);
}
HRESULT Quorlan_put_VFlip(HQuorlan handle, int on) {
  return put_setting(handle, QUORLAN_PARA_VFLIP, on);
}
HRESULT Quorlan_get_VFlip(HQuorlan handle, int* on) {
  return get_setting(handle, QUORLAN_PARA_VFLIP, on);
}
HRESULT Quorlan_put_HFlip(HQuorlan handle, int on) {
  return put_setting(handle, QUORLAN_PARA_HFLIP, on);
}
HRESULT Quorlan_get_HFlip(HQuorlan handle, int* on) {
  return get_setting(handle, QUORLAN_PARA_HFLIP, on);
}
HRESULT Quorlan_put_Negative(HQuorlan handle, int on) {
  return put_setting(handle, QUORLAN_PARA_NEGATIVE, on);
}
HRESULT Quorlan_get_Negative(HQuorlan handle, int* on) {
  return get_setting(handle, QUORLAN_PARA_NEGATIVE, on);
}

HRESULT Quorlan_Pause(HQuorlan handle, int pause) {
  if (!handle) return E_INVALIDARG;
  stream_of(handle)->pause(pause != 0);
  return S_OK;
}

HRESULT Quorlan_Seek(HQuorlan handle, int position) {
  if (!handle) return E_INVALIDARG;
  return stream_of(handle)->seek(position) ? S_OK : E_NOTIMPL;
}

HRESULT Quorlan_get_Pos(HQuorlan handle, int* position) {
  if (!handle) return E_INVALIDARG;
  if (!position) return E_POINTER;
  *position = stream_of(handle)->position();
  return S_OK;
}

HRESULT Quorlan_get_Duration(HQuorlan handle, int* duration) {
  if (!handle) return E_INVALIDARG;
  if (!duration) return E_POINTER;
  *duration = stream_of(handle)->duration();
  return S_OK;
}

HRESULT Quorlan_get_Size(HQuorlan handle, int* width, int* height) {
  if (!handle) return E_INVALIDARG;
  const Point32 size = stream_of(handle)->size();
  if (width) *width = size.x;
  if (height) *height = size.y;
  return S_OK;
}

int Quorlan_get_CapSize(HQuorlan handle, int* width, int* height) {
  if (!handle) return E_INVALIDARG;
  const QuorlanResolutionList& still = stream_of(handle)->device().still;
  if (still.count && width) *width = static_cast<int>(still.width[0]);
  if (still.count && height) *height = static_cast<int>(still.height[0]);
  return static_cast<int>(still.count);
}

HRESULT Quorlan_get_FourCC(HQuorlan handle, int* fourcc) {
  if (!handle) return E_INVALIDARG;
  if (!fourcc) return E_POINTER;
  *fourcc = static_cast<int>(stream_of(handle)->fourcc());
  return S_OK;
}

HRESULT Quorlan_Record(HQuorlan handle, const char16_t* path) {
  return handle ? stream_of(handle)->record(text_of(path)) : E_INVALIDARG;
}

HRESULT Quorlan_Capture(HQuorlan handle, QUORLAN_CAPTURE_CALLBACK done, void* ctx) {
  if (!handle) return E_INVALIDARG;
  return done ? stream_of(handle)->capture(done, ctx) : E_POINTER;
}
