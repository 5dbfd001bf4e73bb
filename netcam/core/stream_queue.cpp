#include "netcam/core/stream_queue.h"

#include <algorithm>
#include <chrono>

#include "netcam/usys/usys_log.h"

namespace quorlan {
namespace {

constexpr size_t kStartQueue = 64;        // as much as opening a stream may read ahead
constexpr size_t kShortQueue = 5;         // pictures that may wait
constexpr size_t kLongQueue = 16;         // key frames are worth more
constexpr size_t kMostBytes = 256 << 20;  // for a recording on a disk that is too slow

}  // namespace

void PacketQueue::put(media::Owned<AVPacket> packet, bool record) {
  std::unique_lock guard(lock_);
  if (full_ == Full::Wait) {
    changed_.wait(guard, [&] { return closed_ || to_decode_ < kShortQueue; });
  }
  if (closed_) return;
  const bool key = packet->flags & AV_PKT_FLAG_KEY;
  if (key) {
    wait_key_ = skip_to_key_ = false;
    if (full_ == Full::Drop && to_decode_ >= (caught_up_ ? kLongQueue : kStartQueue)) skip_waiting(record);
  } else if (to_decode_ >= (caught_up_ ? kShortQueue : kStartQueue)) {
    skip_to_key_ = true;
  }
  if (wait_key_ || (skip_to_key_ && !record)) return;
  if (bytes_ + static_cast<size_t>(packet->size) > kMostBytes) {
    USYS_LOG("CQuorlan::read_loop, %zu bytes wait: packets are left out", bytes_);
    wait_key_ = true;
    return;
  }
  append({Kind::Packet, std::move(packet), !skip_to_key_});
}

void PacketQueue::skip_waiting(bool record) {
  if (record) {
    for (Entry& entry : entries_) entry.decode = false;
  } else {
    std::erase_if(entries_, [](const Entry& entry) { return entry.kind == Kind::Packet; });
    bytes_ = 0;
  }
  to_decode_ = 0;
}

void PacketQueue::append(Entry entry) {
  if (entry.packet) bytes_ += static_cast<size_t>(entry.packet->size);
  to_decode_ += entry.packet && entry.decode;
  entries_.push_back(std::move(entry));
  idle_ = false;
  changed_.notify_all();
}

void PacketQueue::put(Kind mark) {
  std::lock_guard guard(lock_);
  if (!closed_) append({mark, nullptr, true});
}

void PacketQueue::restart(int64_t from) {
  std::lock_guard guard(lock_);
  entries_.clear();
  to_decode_ = bytes_ = 0;
  wait_key_ = under_way_ = true;
  if (!closed_) append({Kind::Restart, nullptr, true, from});
}

void PacketQueue::arrived() {
  std::lock_guard guard(lock_);
  under_way_ = std::ranges::count(entries_, Kind::Restart, &Entry::kind);  // it may have left again
  changed_.notify_all();
}

bool PacketQueue::under_way() {
  std::unique_lock guard(lock_);
  changed_.wait(guard, [&] { return closed_ || idle_ || !under_way_; });
  return under_way_;
}

void PacketQueue::gap() {
  std::lock_guard guard(lock_);
  wait_key_ = true;
}

bool PacketQueue::take(Entry& out, int milliseconds) {
  std::unique_lock guard(lock_);
  caught_up_ |= started_ && entries_.empty();
  idle_ = entries_.empty();
  if (idle_) changed_.notify_all();
  changed_.wait_for(guard, std::chrono::milliseconds(milliseconds), [&] { return closed_ || !entries_.empty(); });
  idle_ = false;
  if (closed_ || entries_.empty()) return false;
  out = std::move(entries_.front());
  entries_.pop_front();
  if (out.packet) bytes_ -= static_cast<size_t>(out.packet->size);
  to_decode_ -= out.packet && out.decode;
  started_ = true;
  changed_.notify_all();
  return true;
}

void PacketQueue::close() {
  std::lock_guard guard(lock_);
  closed_ = true;
  entries_.clear();
  to_decode_ = bytes_ = 0;
  changed_.notify_all();
}

void PacketQueue::open() {
  std::lock_guard guard(lock_);
  entries_.clear();
  to_decode_ = bytes_ = 0;
  closed_ = false;
  wait_key_ = true;
  skip_to_key_ = started_ = caught_up_ = under_way_ = false;
}

}  // namespace quorlan
