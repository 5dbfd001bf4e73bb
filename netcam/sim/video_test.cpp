// Tests the simulated camera's video with FFmpeg, which shares no code with the camera.
#include <gtest/gtest.h>

#include "netcam/core/testing_video.h"
#include "netcam/sim/sim_camera.h"

namespace netsim {
namespace {

TEST(SimVideo, PlaysInAnyClient) {
  av_log_set_level(AV_LOG_ERROR);
  using Login = CameraOptions::Login;
  struct {
    const char* transport;  // protocol of the RTSP video, or the end of the URL of the HTTP video, such as "/plain"
    Login login;
    bool sets_in_sdp;
  } cases[] = {{"udp", Login::None, true},
               {"tcp", Login::Digest, false},
               {"udp", Login::Basic, false},
               {"/", Login::None, true},
               {"/plain", Login::None, true}};
  for (const auto& c : cases) {
    CameraOptions options;
    options.login = c.login;
    options.parameter_sets_in_sdp = c.sets_in_sdp;
    Camera camera(1, options);
    const bool http = c.transport[0] == '/';
    std::string url = http ? camera.http_url() + c.transport : camera.rtsp_url();
    if (c.login != Login::None) url.insert(url.find("//") + 2, options.user + ':' + options.password + '@');
    SCOPED_TRACE(url);
    AVDictionary* settings = nullptr;
    if (!http) av_dict_set(&settings, "rtsp_transport", c.transport, 0);
    AVFormatContext* input = nullptr;
    ASSERT_EQ(avformat_open_input(&input, url.c_str(), http ? av_find_input_format("mjpeg") : nullptr, &settings), 0);
    av_dict_free(&settings);
    ASSERT_GE(avformat_find_stream_info(input, nullptr), 0);
    EXPECT_EQ(input->streams[0]->codecpar->width, 320);
    EXPECT_EQ(input->streams[0]->codecpar->height, 240);
    AVPacket* packet = av_packet_alloc();
    for (int i = 0; i < 12; ++i) {
      ASSERT_EQ(av_read_frame(input, packet), 0);
      EXPECT_FALSE(packet->flags & AV_PKT_FLAG_CORRUPT);
      av_packet_unref(packet);
    }
    EXPECT_EQ(camera.video_clients(), 1);
    av_packet_free(&packet);
    avformat_close_input(&input);
  }
}

}  // namespace
}  // namespace netsim
