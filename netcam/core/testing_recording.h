// For tests: decodes a recording, and reads the number that each picture shows (see testing_video.h).
#pragma once
#include <string>
#include <vector>

#include "media/owned.h"

namespace quorlan::testing {

struct Recording {
  bool starts_with_key = false;
  std::vector<double> times;  // times of the packets, in seconds
  std::vector<int> numbers;   // the number that testing_video.h has drawn into each picture
};

inline Recording read_recording(const std::string& path) {
  Recording result;
  AVFormatContext* file = nullptr;
  if (avformat_open_input(&file, path.c_str(), nullptr, nullptr) < 0) return result;
  avformat_find_stream_info(file, nullptr);
  const AVStream& stream = *file->streams[0];
  media::Owned<AVCodecContext> decoder(avcodec_alloc_context3(avcodec_find_decoder(stream.codecpar->codec_id)));
  avcodec_parameters_to_context(decoder.get(), stream.codecpar);
  avcodec_open2(decoder.get(), decoder->codec, nullptr);
  media::Owned<AVPacket> packet(av_packet_alloc());
  media::Owned<AVFrame> frame(av_frame_alloc());
  for (bool more = true; more; av_packet_unref(packet.get())) {
    more = av_read_frame(file, packet.get()) >= 0;
    if (more) {
      if (result.times.empty()) result.starts_with_key = packet->flags & AV_PKT_FLAG_KEY;
      const int64_t time = packet->pts == AV_NOPTS_VALUE ? packet->dts : packet->pts;
      result.times.push_back(static_cast<double>(time) * av_q2d(stream.time_base));
    }
    avcodec_send_packet(decoder.get(), more ? packet.get() : nullptr);
    while (avcodec_receive_frame(decoder.get(), frame.get()) >= 0) {
      const uint8_t* row = frame->data[0] + frame->height / 2 * frame->linesize[0];
      int& number = result.numbers.emplace_back(0);
      for (int bit = 0; bit < 10; ++bit) number |= (row[bit * 16 + 8] > 127) << bit;
    }
  }
  avformat_close_input(&file);
  return result;
}

}  // namespace quorlan::testing
