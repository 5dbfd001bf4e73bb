// The network part of the library: the reactor's thread, discovery on every local address, the table of cameras. This
// part exists from the first Quorlan_Init to the last Quorlan_Fini. Streams may outlive it.
#pragma once
#include <string>

#include "netcam/core/camera_table.h"
#include "netcam/usys/usys_reactor.h"

namespace quorlan {

void network_start(QUORLAN_DEVICE_LIST_CALLBACK changed, void* ctx);
// Closes every socket. Still images that were requested fail, and their callers are told. No callback comes after this
// function has returned. Don't call it from a callback.
void network_stop();

// These functions may be called from any thread. Before network_start() and after network_stop() they return null.
usys_smartptr<usys_reactor> network_reactor();
usys_smartptr<CMgr> device_table();

// Asks the camera to take these settings, through every local address. No answer is awaited.
void put_network(const std::string& serial, const QuorlanNetwork& settings);

}  // namespace quorlan
