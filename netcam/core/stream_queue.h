// Compressed video on its way from the reading to the decoding thread.
#pragma once
#include <condition_variable>
#include <deque>
#include <mutex>

#include "media/owned.h"

namespace quorlan {

class PacketQueue {
 public:
  // What happens when decoding is slower than the source.
  enum class Full {
    Drop,  // pictures are left out up to the next key frame, so that the rest comes in time
    Wait,  // the source waits: every picture counts
  };
  enum class Kind { Packet, RecordEnd, Restart, End };
  struct Entry {
    Kind kind = Kind::Packet;
    media::Owned<AVPacket> packet;
    bool decode = true;  // false: for the recording alone
    int64_t from = 0;    // Restart: the first picture that is wanted
  };

  explicit PacketQueue(Full full) : full_(full) {}

  // record: what isn't decoded is kept all the same.
  void put(media::Owned<AVPacket> packet, bool record);
  // RecordEnd: what was received before still belongs to the recording. End: the source has no more.
  void put(Kind mark);
  // The source went to another place: what waits is void, and the decoder starts anew. from: time of the wanted
  // picture. Until that one has arrived, the source asks after each packet whether it is still under way, which returns
  // when the decoder wants more.
  void restart(int64_t from);
  void arrived();
  bool under_way();
  // Something is missing: nothing is taken before the next key frame.
  void gap();
  // False after the given time without anything, and at once when closed.
  bool take(Entry& out, int milliseconds);
  // Nothing goes in or out until open(); whoever waits returns.
  void close();
  void open();  // empty, and expects a key frame

 private:
  void skip_waiting(bool record);
  void append(Entry entry);

  const Full full_;
  std::mutex lock_;
  std::condition_variable changed_;
  std::deque<Entry> entries_;
  size_t to_decode_ = 0, bytes_ = 0;
  bool closed_ = false;
  bool under_way_ = false, idle_ = false;     // idle_: the decoder waits for a packet
  bool wait_key_ = true;                      // the source has a gap
  bool skip_to_key_ = false;                  // decoding has one
  bool started_ = false, caught_up_ = false;  // decoding has begun; it has reached the source once
};

}  // namespace quorlan
