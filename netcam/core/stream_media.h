// Owners for what the media library allocates.
#pragma once
extern "C" {
#include <libavcodec/avcodec.h>
#include <libavformat/avformat.h>
}
#include <memory>

namespace quorlan {

struct MediaFree {
  void operator()(AVPacket* p) const { av_packet_free(&p); }
  void operator()(AVFrame* p) const { av_frame_free(&p); }
  void operator()(AVCodecContext* p) const { avcodec_free_context(&p); }
  void operator()(AVCodecParameters* p) const { avcodec_parameters_free(&p); }
};
using PacketPtr = std::unique_ptr<AVPacket, MediaFree>;
using FramePtr = std::unique_ptr<AVFrame, MediaFree>;
using DecoderPtr = std::unique_ptr<AVCodecContext, MediaFree>;
using ParametersPtr = std::unique_ptr<AVCodecParameters, MediaFree>;

}  // namespace quorlan
