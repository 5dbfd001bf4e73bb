// Turns the frames of the library's own RTSP stack into packets for the decoder and for recordings.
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
  // Joins the RTP packets of a frame into one packet; `first` is the first of them. `told` may hold parameter sets that
  // came separately from the video. Decoding and recordings can begin with any key frame, so this function adds the
  // parameter sets to a key frame that lacks them. Returns null if the frame is empty, or if memory is short.
  media::Owned<AVPacket> assemble(const FrameInfo& frame, const ParamSets* told, const RtpPacketBuf* first);
  // Returns the latest parameter sets of all kinds, with start codes, whether they came in the video or separately. The
  // result is empty as long as one kind is missing.
  const std::vector<uint8_t>& sets() const { return sets_; }

 private:
  // Stores the parameter sets of a frame. A kind that no frame has contained yet is taken from `told`, if possible.
  // Returns whether this frame contains a set of each kind.
  bool learn_sets(uint32_t codec, const ParamSets* told, std::span<const uint8_t> frame);

  std::array<std::vector<uint8_t>, 3> by_kind_;  // the parameter sets of each kind: VPS, SPS, PPS
  std::vector<uint8_t> sets_;
  std::optional<int64_t> time_;
};

}  // namespace quorlan
