// A simulated network camera on loopback, for tests and demonstrations. It has discovery, parameters, still images, and
// video by RTSP and HTTP. The camera has its own code for all protocols, since a fault in shared code would be on both
// sides and stay hidden. Camera n has the address 127.0.0.(n + 1) and uses the protocols' fixed ports there: run it in
// a network of its own ("unshare -rn"), and the library with QUORLAN_LOCAL_IPV4=127.0.0.1.
#pragma once
#include <netinet/in.h>

#include <array>
#include <atomic>
#include <cstdint>
#include <future>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <utility>
#include <vector>

#include "camera/sim/scene.h"
#include "netcam/sim/sim_rtp.h"
#include "platform/event.h"
#include "platform/mutex.h"

namespace netsim {

// A group of threads that all end when one event is set.
class Services {
 public:
  ~Services() { stop(); }
  template <class F>
  void start(F body) {
    const platform::Lock guard(lock_);
    std::erase_if(running_, [](auto& f) { return f.wait_for(std::chrono::seconds(0)) == std::future_status::ready; });
    running_.push_back(std::async(std::launch::async, std::move(body)));
  }
  void stop();
  platform::Event stopped{true};

 private:
  platform::Mutex lock_;
  std::vector<std::future<void>> running_ GUARDED_BY(lock_);
};

struct Range {
  bool absent = false;
  int32_t min = 0, max = 0, def = 0;
};

struct CameraOptions {
  std::string serial;  // serial number; if empty, Camera makes one from its `number`, such as "qzSIM1"
  std::string texts[3] = {"Simulated camera", "1.0", "SIM-1"};
  int8_t version = 3;
  // Bits of QUORLAN_FLAG_...: the camera takes still images, and its white balance is set by gains.
  uint32_t flags = 0x48;
  std::vector<std::pair<uint16_t, uint16_t>> video = {{320, 240}}, still = {{640, 480}};
  // The scene that the camera shows. Its picture also depends on the camera's parameters. Without a scene the camera
  // plays a clip with numbered pictures.
  std::optional<sim::Setting> scene;
  std::array<Range, 23> ranges = default_ranges();  // ranges of the parameters; the index is the parameter's id
  struct Network {
    bool dhcp = false;
    std::string mask = "255.0.0.0", gateway;
  } network;
  std::string stream;  // URL that the camera announces for its video; if empty, that of its RTSP video
  enum class Login { None, Basic, Digest } login = Login::None;
  std::string user = "admin", password = "1234";
  // Whether the session description contains the parameter sets; if not, they come in the video, before each key frame.
  bool parameter_sets_in_sdp = true;
  RtpOptions rtp;

  static std::array<Range, 23> default_ranges();
};

// The answer to a request for a still image. These fields can make it faulty.
struct StillAnswer {
  bool silent = false;
  uint16_t magic = 0x4745;
  bool compressed = false;
  uint32_t total = 0;           // length that the answer announces for the unpacked message, or 0 for the true length
  bool whole_lengths = false;   // whether an element's length also counts the bytes of its tag and of the length
  uint32_t wrong_sequence = 0;  // number that is added to the correct sequence number
  bool close_after = false;
  int sends = 1;  // the number of pieces in which the answer is sent
  int32_t result = 0;
  bool has_image = true;
  uint32_t width = 640, height = 480, fourcc = 0x4745504A;  // the picture's size, and its format as text: "JPEG"
  std::vector<uint8_t> data;  // bytes of the picture; if empty, the camera sends a usual one
};

// These functions make the datagrams and messages that a camera sends.
std::vector<uint8_t> find_response(const CameraOptions& options, const std::string& address,
                                   std::span<const uint8_t, 16> session_id);
std::vector<uint8_t> control_message(uint32_t sequence, int direction, int command, int id, int32_t value);
std::vector<uint8_t> still_response(const StillAnswer& answer, uint32_t sequence);

class LivePicture;
class Video;

class Camera {
 public:
  // The camera gets the address 127.0.0.(number + 1). Throws an exception if the ports are in use.
  explicit Camera(int number, CameraOptions options = {});
  ~Camera();

  const std::string& serial() const { return options_.serial; }
  const std::string& address() const { return address_; }
  // Returns whether still images can be requested: their port is below 1024, so not every user may open it.
  bool has_still_port() const { return still_socket_ >= 0; }
  // Return the URLs of the camera's video, without a login. If "/plain" is added to the HTTP URL, the JPEG pictures
  // come without headers between them.
  std::string rtsp_url() const, http_url() const;

  int32_t para(int id);
  // Changes a parameter as if somebody did that at the camera, which then informs the library.
  void set_para(int id, int32_t value);
  // Returns the network settings that the camera was given last; it doesn't really change its address.
  CameraOptions::Network network();
  void set_still(StillAnswer);
  int video_clients() const;
  // Encodes the clips now. Otherwise the first client has to wait until they are encoded, and on a busy machine the
  // library may give up before that.
  void prepare_video();
  LivePicture* live_picture() const { return live_.get(); }  // returns null if the camera shows no scene

  // These faults and settings may be changed at any time.
  std::atomic<bool> silent_discovery = false, silent_control = false;
  std::atomic<bool> silent_video = false;  // the camera accepts connections for video, but neither answers nor sends
  std::atomic<int> first_frame = 0;        // number of the frame with which the video begins for each client
  std::atomic<int> first_after = 0;        // milliseconds from a client's request to the first frame
  std::atomic<int> udp_loss = 0;           // if this is n, every n-th RTP packet over UDP is lost; if it is 0, none is
  // If this isn't 0, the camera sends no video through the RTSP connection: a client that asks for such video gets this
  // status as the answer, or no answer at all if this is kNoAnswer.
  std::atomic<int> refuse_connection = 0;
  static constexpr int kNoAnswer = -1;
  // The RTP packet that is lost, and the one that is sent twice. Packets are counted from 0 for each client; -1 stands
  // for none.
  std::atomic<int> drop_packet = -1, repeat_packet = -1;
  std::atomic<int> late_packet = -1;  // number of a packet that is sent after the next one
  // Changes the size of the video, beginning with the next key frame.
  void set_video_size(int width, int height);

 private:
  void datagrams();
  void connections();
  void on_discovery(std::span<const uint8_t> datagram, const sockaddr_in& from) REQUIRES(lock_);
  void on_control(std::span<const uint8_t> datagram, const sockaddr_in& from) REQUIRES(lock_);
  void send_still(int connection);
  void notify(int id, int32_t value) REQUIRES(lock_);

  CameraOptions options_;  // the lock guards `network` in these options
  const std::string address_;
  int discovery_socket_ = -1, answer_socket_ = -1, control_socket_ = -1, still_socket_ = -1;
  platform::Mutex lock_;
  std::array<int32_t, 23> values_ GUARDED_BY(lock_){};
  // Addresses and ports of those who have asked for parameters.
  std::vector<std::pair<uint32_t, uint16_t>> peers_ GUARDED_BY(lock_);
  uint32_t sequence_ GUARDED_BY(lock_) = 0;
  StillAnswer still_ GUARDED_BY(lock_);
  std::unique_ptr<LivePicture> live_;
  std::unique_ptr<Video> video_;
  Services services_;
};

}  // namespace netsim
