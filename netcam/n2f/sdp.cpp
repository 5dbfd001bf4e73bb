#include "netcam/n2f/sdp.h"

#include <algorithm>
#include <vector>

#include "netcam/n2f/rtsp_message.h"
#include "netcam/usys/usys_log.h"
#include "netcam/usys/usys_net.h"
#include "platform/text.h"

namespace quorlan {
namespace {

using Lines = std::vector<std::string_view>;

bool take_prefix(std::string_view& text, std::string_view prefix) {
  if (!platform::same_text(text.substr(0, prefix.size()), prefix)) return false;
  text.remove_prefix(prefix.size());
  return true;
}

// Returns what follows `key` in the first line that begins with it.
std::optional<std::string_view> attribute(const Lines& lines, std::string_view key) {
  for (std::string_view line : lines) {
    if (take_prefix(line, key)) return platform::trim(line);
  }
  return {};
}

bool is_absolute(std::string_view url) {
  return take_prefix(url, "rtsp:");
}

// Returns the URL that a control attribute stands for. A relative value is added to the base URL, and "*" stands for
// the base URL itself. The base URL is the one that the server's answer names (RFC 2326, C.1.1), or else the requested
// URL.
std::string ResolveControl(std::string_view value, std::string_view url, std::string_view head) {
  if (is_absolute(value)) return std::string(value);
  const std::string asked(url);
  for (const char* name : {"Content-Location", "Content-Base"}) {
    if (const std::string_view base = rtsp_header(head, name); is_absolute(base)) url = base;
  }
  if (value.empty() || value == "*") return url == asked + '/' ? asked : std::string(url);
  if (value.starts_with('/')) return std::string(url.substr(0, url.find('/', sizeof "rtsp://" - 1))).append(value);
  return std::string(url).append(url.ends_with('/') ? "" : "/").append(value);
}

// Reads the parameter sets from the value of an "a=fmtp:" line: sprop-parameter-sets for H.264, or sprop-vps, sprop-sps
// and sprop-pps for H.265. Only the first set of each kind is used.
void read_parameter_sets(std::string_view parameters, uint32_t codec, ParamSets& sets) {
  while (!parameters.empty()) {
    std::string_view list = take_until(parameters, "; ");
    const std::string name = platform::lower_case(take_until(list, "="));
    if (name != "sprop-parameter-sets" && name != "sprop-vps" && name != "sprop-sps" && name != "sprop-pps") continue;
    while (!list.empty()) {
      const auto unit = usys_base64_decode(take_until(list, ","));
      const NalKind kind = unit && !unit->empty() ? nal_kind(codec, unit->front()) : NalKind::Other;
      ParamSet& set = kind == NalKind::Vps ? sets.vps : kind == NalKind::Sps ? sets.sps : sets.pps;
      if (!is_parameter_set(kind) || !set.bytes().empty()) continue;
      if ((kind == NalKind::Sps && unit->size() <= 3) || !set.store(*unit)) {
        USYS_LOG("ParseDescribeSdpAck, bad sps len, %d", static_cast<int>(unit->size()));
      }
    }
  }
}

}  // namespace

std::optional<SdpVideo> ParseDescribeSdpAck(std::string_view url, std::string_view head, std::string_view sdp) {
  USYS_LOG("ParseDescribeSdpAck: %s", std::string(sdp).c_str());
  Lines session, video;
  for (Lines* section = &session; !sdp.empty();) {
    const std::string_view line = take_until(sdp, {"\r\n", 3});  // some servers end a line with a zero
    if (line.starts_with("m=")) section = video.empty() && line.starts_with("m=video") ? &video : nullptr;
    if (section) section->push_back(line);
  }
  if (video.empty()) {
    USYS_LOG("ParseDescribeSdpAck, m=video missing");
    return {};
  }
  std::string_view media = video.front();
  media = platform::trim(media.substr(std::min(media.find("RTP/AVP"), media.size())));
  take_until(media, " \t");
  media = platform::trim(media);
  const int64_t type = platform::parse_integer(take_until(media, " \t")).value_or(-1);
  if (type < 0 || type > 127) {
    USYS_LOG("ParseDescribeSdpAck, failed to find RTP/AVP");
    return {};
  }

  const std::string map = "a=rtpmap:" + std::to_string(type);
  auto encoding = attribute(video, map + ' ');
  if (!encoding) {
    USYS_LOG("ParseDescribeSdpAck, failed to find %s", map.c_str());
    return {};
  }
  const std::string name(take_until(*encoding, "/"));
  const uint32_t codec = platform::same_text(name, "H264") ? kH264 : platform::same_text(name, "H265") ? kH265 : 0;
  if (!codec) {
    USYS_LOG("ParseDescribeSdpAck, bad video codec, %s", name.c_str());
    return {};
  }

  SdpVideo result;
  const std::string_view track = attribute(video, "a=control:").value_or("");
  result.track_control = ResolveControl(track, url, head);
  result.session_control = ResolveControl(attribute(session, "a=control:").value_or(track), url, head);
  if (!is_plain_word(result.track_control) || !is_plain_word(result.session_control)) {
    USYS_LOG("ParseDescribeSdpAck, bad control");
    return {};
  }
  RtpFormat& format = result.format;
  format.SetPayloadCodec(static_cast<int>(type), codec);
  read_parameter_sets(attribute(video, "a=fmtp:" + std::to_string(type) + ' ').value_or(""), codec, format.sets);
  if (format.sets.sps.bytes().empty()) {
    USYS_LOG("ParseDescribeSdpAck, failed to parse sps");
  } else if (codec == kH264) {
    format.size = ReadSpsSize(format.sets.sps.bytes());
    USYS_LOG("ParseDescribeSdpAck, width = %hu, height = %hu", format.size.width, format.size.height);
  }
  return result;
}

}  // namespace quorlan
