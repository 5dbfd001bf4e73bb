// Frames of the own RTSP stack as packets for decoder and recording.
#pragma once
#include <array>
#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "media/owned.h"
#include "netcam/n2f/n2f_api.h"

namespace quorlan {

class FrameAssembler {
 public:
  // Decoding and a recording can begin with any key frame, so each gets the parameter sets that it doesn't bring along.
  // Null: it is empty, or memory is short.
  media::Owned<AVPacket> assemble(const FrameInfo& frame, const ParamSets* told, const RtpPacketBuf* first);
  // The latest ones, with start codes, wherever they came from. Empty while one kind is missing.
  const std::vector<uint8_t>& sets() const { return sets_; }

 private:
  bool learn_sets(uint32_t codec, const ParamSets* told, std::span<const uint8_t> frame);  // true: it has them all

  std::array<std::vector<uint8_t>, 3> by_kind_;  // VPS, SPS, PPS
  std::vector<uint8_t> sets_;
  std::optional<int64_t> time_;
};

}  // namespace quorlan
