// Compressed video on its way from the reading to the decoding thread.
#pragma once
#include <cstdint>
#include <deque>

#include "media/owned.h"
#include "platform/mutex.h"

namespace quorlan {

class PacketQueue {
 public:
  // The way out when decoding is slower than the source.
  enum class Full {
    Drop,  // a picture that has waited for so long is too old: they are left out up to the next key frame
    Wait,  // the source waits
  };
  enum class Kind { Packet, RecordEnd, Restart, End };
  struct Entry {
    Kind kind = Kind::Packet;
    media::Owned<AVPacket> packet;
    bool decode = true;  // false: for the recording alone
    int64_t from = 0;    // Restart: the first picture that is wanted
    uint64_t came = 0;   // ms
  };

  // patience: of Drop, in milliseconds. A decoder that was held up for less catches up.
  explicit PacketQueue(Full full, uint64_t patience = 1000) : full_(full), patience_(patience) {}

  // record: what isn't decoded is kept all the same.
  void put(media::Owned<AVPacket> packet, bool record);
  // RecordEnd: what was received before still belongs to the recording. End: the source has no more.
  void put(Kind mark);
  // The source went to another place: what waits is void, and the decoder starts anew. from: time of the wanted
  // picture.
  void restart(int64_t from);
  bool restarts() const;  // the decoder has yet to do so
  // Something is missing: nothing is taken before the next key frame.
  void gap();
  // False after the given time without anything, and at once when closed.
  bool take(Entry& out, int milliseconds);
  // Nothing goes in or out until open(); whoever waits returns.
  void close();
  void open();  // empty, and expects a key frame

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
  bool wait_key_ GUARDED_BY(lock_) = true;      // the source has a gap
  bool skip_to_key_ GUARDED_BY(lock_) = false;  // decoding has one
};

}  // namespace quorlan
