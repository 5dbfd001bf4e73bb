// Tests RTSP messages and session descriptions in the form in which servers write them.
#include <gmock/gmock.h>

#include "netcam/n2f/rtsp_login.h"
#include "netcam/n2f/rtsp_message.h"
#include "netcam/n2f/sdp.h"
#include "netcam/n2f/testing_n2f.h"
#include "platform/bytes.h"

namespace quorlan::testing {
namespace {

using Kind = StreamItem::Kind;
using namespace std::string_literals;

TEST(Rtsp, UrlsNameANumericPeer) {
  const std::pair<const char*, const char*> cases[] = {
      {"rtsp://10.0.0.1/a:b", "10.0.0.1 554"},
      {"rtsp://10.0.0.1:8554/a", "10.0.0.1 8554"},
      {"rtsp://10.0.0.1:81", "10.0.0.1 81"},
      {"rtsp://10.0.0.1:65617", " 554"},
      {"rtsp://camera/a", " 554"},
      {"rtsp://admin:1234@10.0.0.1/a", " 554"},
  };
  for (const auto& [url, peer] : cases) {
    EXPECT_EQ(rtsp_peer(url).address + ' ' + std::to_string(rtsp_peer(url).port), peer);
  }
}

TEST(Rtsp, MessagesAndPacketsAreToldApart) {
  const std::string ok = "RTSP/1.0 200 OK\r\n";
  struct {
    std::string stream;
    Kind kind;
    std::string body;
  } cases[] = {
      {ok + "content-length:  5\r\n\r\na\r\n\r\nRTSP", Kind::Message, "a\r\n\r\n"},
      {"RTSP/1.0 200 OK\nCSeq: 1\n\n$", Kind::Message},
      {ok + "Content-Length: 6\r\n\r\na\r\n\r\n", Kind::Incomplete},
      {ok + "Content-Length: 4001\r\n\r\n", Kind::Broken},
      {ok + "Content-Length: 4294967297\r\n\r\na", Kind::Broken},
      {ok + "Content-Length: -1\r\n\r\n", Kind::Broken},
      {ok + std::string(4096, 'a'), Kind::Broken},
      {"$\0\0\2ab$"s, Kind::Packet, "ab"},
      {"$\0\0\2a"s, Kind::Incomplete},
      {"$\1\0\2ab"s, Kind::Skipped},
      {"$\1\x0F\xFD"s, Kind::Broken},
      {"$\0\x06\x01"s + std::string(1537, 'a'), Kind::Broken},
      {"\r\n" + ok, Kind::Skipped},
      {"\x80"s, Kind::Broken},
  };
  for (const auto& c : cases) {
    const StreamItem item = next_rtsp_item(platform::as_bytes(c.stream), {});
    EXPECT_EQ(item.kind, c.kind) << &c - cases;
    EXPECT_EQ(as_text(item.body), c.body) << &c - cases;
  }
}

TEST(Sdp, ControlAddresses) {
  const std::string video = "m=video 0 RTP/AVP 96\r\na=rtpmap:96 H264/90000\r\n";
  const std::string audio = "m=audio 0 RTP/AVP 8\r\na=control:sound\r\n";
  struct {
    std::string url, head, sdp, session, track;
  } cases[] = {
      {"rtsp://h/a", "", "a=control:*\r\n" + video + "a=control:t\r\n", "rtsp://h/a", "rtsp://h/a/t"},
      {"rtsp://h/a/", "", video + "a=control:t", "rtsp://h/a/t", "rtsp://h/a/t"},
      {"rtsp://h/a", "", audio + video + "a=control:RTSP://g/t\n", "RTSP://g/t", "RTSP://g/t"},
      {"rtsp://h/a", "", video + audio, "rtsp://h/a", "rtsp://h/a"},
      {"rtsp://h/a?b", "content-base: rtsp://h/c/\r\n", "a=control:*\n" + video + "a=control:t", "rtsp://h/c/",
       "rtsp://h/c/t"},
      {"rtsp://h/a", "Content-Base: rtsp://h/a/\r\n", "a=control:*\n" + video + "a=control:t", "rtsp://h/a",
       "rtsp://h/a/t"},
      {"rtsp://h/a", "", "a=control:/b\n" + video + "a=control:/b/t", "rtsp://h/b", "rtsp://h/b/t"},
  };
  for (const auto& c : cases) {
    const auto read = ParseDescribeSdpAck(c.url, c.head, c.sdp);
    ASSERT_TRUE(read) << c.sdp;
    EXPECT_EQ(read->session_control, c.session);
    EXPECT_EQ(read->track_control, c.track);
  }
  for (const std::string& refused :
       {audio, "m=video 0 udp 33\n"s, "m=video 0 RTP/AVP 9\na=rtpmap:96 H264/90000\n"s,
        "m=video 0 RTP/AVP 26\na=rtpmap:26 JPEG/90000\n"s, video + "a=control:t RTSP/1.0\n"}) {
    EXPECT_FALSE(ParseDescribeSdpAck("rtsp://h/a", "", refused)) << refused;
  }
}

TEST(Sdp, ParameterSets) {
  const auto read = [](const std::string& codec, const std::string& parameters) {
    const std::string sdp = "m=video 0 RTP/AVP 97 96\na=rtpmap:97 " + codec + "/90000\na=fmtp:97 " + parameters;
    return ParseDescribeSdpAck("rtsp://h", "", sdp).value().format;
  };
  const RtpFormat h264 = read("h264", "a=1;sprop-parameter-sets=Z0LAHtoCgPbARAAAAwAEAAADAMo8WLqA,aLs=; b=2");
  EXPECT_EQ(h264.GetPayloadCodec(97), kH264);
  EXPECT_EQ(h264.size, (PictureSize{640, 480}));
  EXPECT_THAT(h264.sets.pps.bytes(), ::testing::ElementsAre(0, 0, 0, 1, 0x68, 0xBB));
  const RtpFormat h265 = read("H265", "sprop-vps=QAGq; sprop-sps=QgGqqg==; sprop-pps=RAGq");
  EXPECT_TRUE(h265.sets.complete() && h265.sets.vps.bytes().size() == 7);
  // The parameter set has 255 bytes, which is too long.
  EXPECT_FALSE(read("H264", "sprop-parameter-sets=Z0LA" + std::string(336, 'A') + ",aLs=").sets.complete());
}

TEST(RtspLogin, AnswersTheFirstChallengeThatItKnows) {
  const std::string digest =
      "Authorization: Digest username=\"admin\",realm=\"cam\",nonce=\"abcdef0123456789\","
      "uri=\"rtsp://127.0.0.2:8554/live\",response=\"5b238c0b47c7c7bd27317bfb83e7ac5e\"\r\n";
  const std::pair<std::string, std::string> cases[] = {
      {"WWW-Authenticate: Basic realm=\"cam\"", "Authorization: Basic YWRtaW46MTIzNA==\r\n"},
      {"WWW-Authenticate: Digest realm=\"cam\", nonce=\"abcdef0123456789\"", digest},
      {"WWW-Authenticate: Digest realm=\"cam\", nonce=\"1\", algorithm=SHA-256\r\n"
       "www-authenticate: digest nonce=abcdef0123456789, opaque=\"a,realm=b\", realm=\"cam\"",
       digest},
      {"WWW-Authenticate: Digest realm=\"cam\"", ""},
      {"WWW-Authenticate: Bearer", ""},
  };
  for (const auto& [head, line] : cases) {
    RtspLogin login("admin", "1234");
    EXPECT_EQ(login.InitAuthorization(head), !line.empty());
    EXPECT_EQ(login.CalcAuthorization("DESCRIBE", "rtsp://127.0.0.2:8554/live"), line);
  }
}

}  // namespace
}  // namespace quorlan::testing
