// The packets of a stream that were read and not decoded yet.
#pragma once
#include <cstdint>
#include <deque>

#include "media/owned.h"
#include "platform/mutex.h"

namespace quorlan {

class PacketQueue {
 public:
  // What happens if pictures come faster than they are decoded.
  enum class Full {
    Drop,  // if a picture has waited too long, pictures are left out up to the next key frame
    Wait,  // the source waits
  };
  enum class Kind { Packet, RecordEnd, Restart, End };
  struct Entry {
    Kind kind = Kind::Packet;
    media::Owned<AVPacket> packet;
    bool decode = true;  // whether the packet must be decoded; if not, only the recording needs it
    int64_t from = 0;    // for Restart: time of the first picture that will be shown
    uint64_t came = 0;   // time at which the entry was added, in milliseconds
  };

  // `patience` is the number of milliseconds that a picture may wait with Full::Drop. If decoding was held up for a
  // shorter time, it catches up, and no picture is left out.
  explicit PacketQueue(Full full, uint64_t patience = 1000) : full_(full), patience_(patience) {}

  // Adds a packet. `record` is set during a recording: then the packet is kept even if it won't be decoded.
  void put(media::Owned<AVPacket> packet, bool record);
  // Adds a mark. RecordEnd: the recording ends with the packets before this mark. End: no more packets will come.
  void put(Kind mark);
  // Called after a seek: drops all waiting packets, and makes the decoder start anew. `from` is the time of the wanted
  // picture.
  void restart(int64_t from);
  bool restarts() const;  // returns whether the decoder must still start anew
  // Call this when a part of the stream is missing: packets are then dropped up to the next key frame.
  void gap();
  // Takes the oldest entry out of the queue. Returns false if no entry comes within this time, or if the queue is
  // closed.
  bool take(Entry& out, int milliseconds);
  // Empties the queue, which accepts and gives out nothing until open() is called. A put() or take() that is waiting
  // returns at once.
  void close();
  void open();  // empties the queue, which then accepts packets from the next key frame on

 private:
  bool behind() const REQUIRES(lock_);
  void skip_waiting(bool record) REQUIRES(lock_);
  void append(Entry entry) REQUIRES(lock_);
  void clear() REQUIRES(lock_);

  const Full full_;
  const uint64_t patience_;
  mutable platform::Mutex lock_;
  platform::Condition changed_;
  std::deque<Entry> entries_ GUARDED_BY(lock_);
  size_t to_decode_ GUARDED_BY(lock_) = 0, bytes_ GUARDED_BY(lock_) = 0;
  bool closed_ GUARDED_BY(lock_) = false;
  // Whether packets are refused up to the next key frame, because earlier packets are missing.
  bool wait_key_ GUARDED_BY(lock_) = true;
  // Whether packets are left undecoded up to the next key frame, because decoding is too slow.
  bool skip_to_key_ GUARDED_BY(lock_) = false;
};

}  // namespace quorlan
