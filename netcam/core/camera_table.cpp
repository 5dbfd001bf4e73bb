#include "netcam/core/camera_table.h"

#include <algorithm>
#include <tuple>

#include "netcam/core/camera_control.h"
#include "netcam/usys/usys_log.h"
#include "platform/clock.h"

namespace quorlan {
namespace {

constexpr uint64_t kUnseen = 3000;  // ms after which a camera leaves the table if it isn't ready and doesn't answer
// The most cameras in the table. Anybody on the network can claim to be a camera, and each camera takes a socket. The
// reactor watches only 64 sockets, including those for still images.
constexpr size_t kMostCameras = 48;

// Returns the fields that identify a camera. If one of them has changed, a new entry replaces the camera's entry in the
// table.
auto identity(const DiscCmdFndRes& r) {
  return std::tie(r.text1, r.text2, r.text3, r.serial, r.dhcp, r.address, r.mask, r.gateway, r.stream);
}

}  // namespace

CMgr::CMgr(usys_smartptr<usys_reactor> reactor, QUORLAN_DEVICE_LIST_CALLBACK changed, void* ctx)
    : reactor_(std::move(reactor)), changed_(changed), ctx_(ctx) {}
CMgr::~CMgr() = default;

std::vector<QuorlanInst> CMgr::list() {
  std::vector<QuorlanInst> list;
  const platform::Lock guard(lock_);
  for (const auto& [serial, entry] : entries_) {
    if (entry.state == QUORLAN_INITING) continue;
    list.push_back(make_inst(*entry.response).inst);
    list.back().state = entry.state;
  }
  return list;
}

std::optional<Device> CMgr::find(const std::string& serial) {
  const platform::Lock guard(lock_);
  const auto found = entries_.find(serial);
  if (found == entries_.end()) return {};
  Device device = make_inst(*found->second.response);
  device.inst.state = found->second.state;
  return device;
}

usys_smartptr<cmd_session> CMgr::session(const std::string& serial) {
  const platform::Lock guard(lock_);
  const auto found = entries_.find(serial);
  return found == entries_.end() ? nullptr : found->second.session;
}

bool CMgr::put_para(const std::string& serial, int id, int32_t value) {
  const auto camera = session(serial);
  if (camera) camera->put(id, value);
  return static_cast<bool>(camera);
}

std::optional<int32_t> CMgr::get_para(const std::string& serial, int id) {
  const auto camera = session(serial);
  return camera ? std::optional(camera->value(id)) : std::nullopt;
}

void CMgr::heard(const std::string& serial) {
  if (const auto camera = session(serial)) camera->heard();
}

void CMgr::join(const std::string& serial, usys_smartptr<cmdlistener> listener) {
  const platform::Lock guard(lock_);
  listeners_.emplace_back(serial, std::move(listener));
}

void CMgr::leave(const cmdlistener* listener) {
  // The removed entries are destroyed after the lock is released, since an entry may hold the last reference to its
  // listener.
  std::vector<std::pair<std::string, usys_smartptr<cmdlistener>>> left;
  const platform::Lock guard(lock_);
  const auto gone = std::stable_partition(listeners_.begin(), listeners_.end(),
                                          [&](const auto& entry) { return entry.second.get() != listener; });
  left.assign(std::make_move_iterator(gone), std::make_move_iterator(listeners_.end()));
  listeners_.erase(gone, listeners_.end());
}

void CMgr::tell(const std::string& serial, int id, int32_t value) {
  std::vector<usys_smartptr<cmdlistener>> told;
  {
    const platform::Lock guard(lock_);
    for (const auto& [camera, listener] : listeners_) {
      if (camera == serial) told.push_back(listener);
    }
  }
  for (const auto& listener : told) listener->on_para_changed(id, value);
}

// Ends the control channels of cameras that were removed from the table. Any thread may call this function; the
// channels end on the reactor's thread, to which they belong.
static void end(const usys_smartptr<usys_reactor>& reactor, const std::vector<usys_smartptr<cmd_session>>& sessions) {
  for (const auto& session : sessions) reactor->post_task([session] { session->end(); }, true);
}

void CMgr::handle_timeout(bool force) {
  const uint64_t now = platform::tick_ms();
  std::vector<usys_smartptr<cmd_session>> dropped;
  {
    const platform::Lock guard(lock_);
    std::erase_if(entries_, [&](const auto& item) {
      const mgr_entry& entry = item.second;
      if (entry.state == QUORLAN_READY || now < entry.last_seen + kUnseen) return false;
      USYS_LOG("CMgr::handle_timeout, erase");
      dropped.push_back(entry.session);
      return true;
    });
  }
  end(reactor_, dropped);
  if (force || !dropped.empty()) changed();
}

void CMgr::clear() {
  std::map<std::string, mgr_entry> dropped;
  std::vector<std::pair<std::string, usys_smartptr<cmdlistener>>> left;
  const platform::Lock guard(lock_);
  dropped.swap(entries_);
  left.swap(listeners_);
}

void CMgr::add(const usys_smartptr<DiscCmdFndRes>& response) {
  const uint64_t now = platform::tick_ms();
  const std::string& serial = response->serial;
  if (serial.empty()) return;  // a camera without a serial number is ignored, since no caller could name it
  usys_smartptr<cmd_session> known;
  std::vector<usys_smartptr<cmd_session>> dropped;
  {
    const platform::Lock guard(lock_);
    if (const auto found = entries_.find(serial); found != entries_.end()) {
      mgr_entry& entry = found->second;
      if (identity(*entry.response) == identity(*response)) {
        entry.last_seen = now;
        known = entry.session;
      } else {
        USYS_LOG("CMgr::add, sn match, erase the old");
        dropped.push_back(entry.session);
        entries_.erase(found);
      }
    } else {
      std::erase_if(entries_, [&](const auto& item) {
        if (item.second.response->address != response->address) return false;
        USYS_LOG("CMgr::add, sn mismatch, equal ip");
        dropped.push_back(item.second.session);
        return true;
      });
      if (entries_.size() >= kMostCameras) return;
    }
  }
  if (known) {
    if (!known->is_open()) known->open();
    return;
  }
  const auto session = make_counted<cmd_session>(reactor_, this, *response);
  // A camera without parameters is ready at once.
  const QuorlanState first = session->complete() ? QUORLAN_READY : QUORLAN_INITING;
  {
    const platform::Lock guard(lock_);
    entries_.insert_or_assign(serial, mgr_entry{response, session, first, now});
  }
  if (!session->open()) {
    const platform::Lock guard(lock_);
    entries_.erase(serial);
  }
  end(reactor_, dropped);
  changed();
}

bool CMgr::state(const std::string& serial) {
  const platform::Lock guard(lock_);
  const auto found = entries_.find(serial);
  if (found == entries_.end()) return false;
  found->second.last_seen = platform::tick_ms();
  if (found->second.state != QUORLAN_UNREACHABLE) return false;
  USYS_LOG("CMgr::state, state = INITING");
  found->second.state = QUORLAN_INITING;
  return true;
}

bool CMgr::change(const std::string& serial, QuorlanState from, QuorlanState to) {
  const platform::Lock guard(lock_);
  const auto found = entries_.find(serial);
  if (found == entries_.end() || found->second.state != from) return false;
  found->second.state = to;
  return true;
}

void CMgr::ready(const std::string& serial) {
  if (change(serial, QUORLAN_INITING, QUORLAN_READY)) changed();
}

void CMgr::unreachable(const std::string& serial) {
  if (!change(serial, QUORLAN_READY, QUORLAN_UNREACHABLE)) return;
  USYS_LOG("CMgr::state, state = UNREACHABLE");
  handle_timeout(true);
}

}  // namespace quorlan
