#include "netcam/core/stream_frames.h"

#include <algorithm>
#include <cstring>

namespace quorlan {
namespace {

constexpr size_t kLongestSets = 16384;  // limit for the stored parameter sets of one kind, in bytes

// Returns the kind of the first NAL unit. `units` begins with the start code of that unit.
NalKind front_kind(uint32_t codec, std::span<const uint8_t> units) {
  return units.size() > kStartCode.size() ? nal_kind(codec, units[kStartCode.size()]) : NalKind::Other;
}

size_t front_length(std::span<const uint8_t> units) {
  const auto rest = units.subspan(std::min(kStartCode.size(), units.size()));
  return static_cast<size_t>(std::ranges::search(rest, kStartCode).begin() - units.begin());
}

}  // namespace

media::Owned<AVPacket> FrameAssembler::assemble(const FrameInfo& frame, const ParamSets* told,
                                                const RtpPacketBuf* first) {
  size_t bytes = 0;
  for (const RtpPacketBuf* p = first; p; p = p->next) bytes += p->length;
  media::Owned<AVPacket> packet(av_packet_alloc());
  if (!bytes || !packet || av_new_packet(packet.get(), static_cast<int>(bytes)) < 0) return nullptr;
  uint8_t* to = packet->data;
  for (const RtpPacketBuf* p = first; p; to += p->length, p = p->next) memcpy(to, p->data, p->length);

  // The frame's time stamp has 32 bits, so it starts again at 0 every 13 hours. The packet's time stamp doesn't.
  time_ = time_ ? *time_ + static_cast<int32_t>(frame.timestamp - static_cast<uint32_t>(*time_)) : frame.timestamp;
  packet->pts = *time_;
  if (!frame.key) return packet;
  packet->flags |= AV_PKT_FLAG_KEY;
  const std::span<const uint8_t> units(packet->data, bytes);
  if (learn_sets(frame.fourcc, told, units) || sets_.empty()) return packet;

  // The parameter sets are added at the front, but after a delimiter, which must stay the first unit.
  const size_t at = front_kind(frame.fourcc, units) == NalKind::Delimiter ? front_length(units) : 0;
  if (av_grow_packet(packet.get(), static_cast<int>(sets_.size())) < 0) return nullptr;
  memmove(packet->data + at + sets_.size(), packet->data + at, bytes - at);
  memcpy(packet->data + at, sets_.data(), sets_.size());
  return packet;
}

bool FrameAssembler::learn_sets(uint32_t codec, const ParamSets* told, std::span<const uint8_t> frame) {
  decltype(by_kind_) found;
  for (NalKind kind; !frame.empty() && !is_picture(kind = front_kind(codec, frame));) {
    const auto unit = frame.first(front_length(frame));
    frame = frame.subspan(unit.size());
    if (!is_parameter_set(kind)) continue;
    std::vector<uint8_t>& sets = found[kind == NalKind::Vps ? 0 : kind == NalKind::Sps ? 1 : 2];
    if (sets.size() + unit.size() <= kLongestSets) sets.insert(sets.end(), unit.begin(), unit.end());
  }
  bool has_all = true, knows_all = true;
  sets_.clear();
  for (size_t i = codec == kH265 ? 0 : 1; i < found.size(); ++i) {
    std::vector<uint8_t>& known = by_kind_[i];
    has_all &= !found[i].empty();
    if (!found[i].empty()) {
      known.swap(found[i]);
    } else if (known.empty() && told) {
      const auto set = (i == 0 ? told->vps : i == 1 ? told->sps : told->pps).bytes();
      known.assign(set.begin(), set.end());
    }
    knows_all &= !known.empty();
    sets_.insert(sets_.end(), known.begin(), known.end());
  }
  if (!knows_all) sets_.clear();
  return has_all;
}

}  // namespace quorlan
