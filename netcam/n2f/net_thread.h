// A thread that owns the sockets of its channels, and serves the channels in turn. The log and other comments call it a
// distribute thread.
#pragma once
#include <atomic>
#include <cstdint>
#include <map>
#include <memory>
#include <thread>
#include <vector>

#include "netcam/n2f/base_sock.h"
#include "netcam/n2f/ch_msg.h"
#include "netcam/n2f/ip_port_mgr.h"
#include "netcam/n2f/ptr_que.h"
#include "platform/event.h"
#include "platform/mutex.h"

namespace quorlan {

class CNetThread {
 public:
  CNetThread(uint32_t index, CIpPortMgr& ports);  // throws an exception if the system has no room for another thread
  ~CNetThread();  // waits until the messages that were sent are handled, then closes every channel

  // These functions may be called from any thread.
  void PostMsg(CMsgBody message);
  uint32_t waiting() const { return waiting_; }  // returns the number of requested channels that are not open yet
  uint32_t load() const { return open_ + waiting_; }

 private:
  struct Channel {
    std::unique_ptr<CBaseSocket> socket;
    uint32_t rtp_channel = 0;  // for an RTSP session: id of the channel that receives its video
    bool has_more = false;     // whether data were left when the channel's last turn ended
  };

  void DistributeLoop();
  bool OnMessages();  // returns false if the thread must stop
  void OnAddChannel(const CAddChMsg& request);
  N2fResult open_channel(const CAddChMsg& request);
  N2fResult open_socket(const CAddChMsg& request, size_t beside, std::unique_ptr<CBaseSocket>& socket);
  N2fResult CreateRtcpChannel(CBaseSocket& socket);
  uint16_t open_rtp_channel(const CBaseSocket& session);
  bool serve(Channel& channel);  // receives what has come for the channel; returns false if the channel must be closed
  RtpPacketBuf* take_buffer();
  void CheckChannels();
  // Closes a channel although its client hasn't asked for that, and tells the peer and the client.
  void CloseChannel(uint32_t id);
  void remove_channel(uint32_t id);

  const uint32_t index_;
  CIpPortMgr& ports_;
  std::atomic<uint32_t> open_{0}, waiting_{0};
  platform::Mutex lock_;
  std::vector<CMsgBody> messages_ GUARDED_BY(lock_);
  platform::Event posted_{false};

  // Only the thread itself uses pool_ and channels_.
  CPtrQue pool_;
  std::map<uint32_t, Channel> channels_;  // the channels by their id
  std::thread thread_;
};

}  // namespace quorlan
