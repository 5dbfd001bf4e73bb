// The still that a network camera took itself.
#pragma once
#include <cstdint>
#include <optional>
#include <vector>

#include "dovrin/dovrin.h"
#include "platform/types.h"

constexpr uint32_t UM_NET_SNAPSHOT = 2137;  // payload: NetSnapshot

struct NetSnapshot {
  std::vector<uint8_t> data;
  std::optional<BitmapInfoHeader> header;
};

// For Quorlan_Capture; on a thread of the library. window: the number of the window that gets the message.
void net_capture_callback(int result, const void* data, size_t length, const BitmapInfoHeader* header, void* window);

// Null without an image, or when header and data don't belong together: both come from the network.
PackedDib net_snapshot_image(const NetSnapshot&);
// It comes as the sensor sees it. This gives it the form of the live picture, 24 bits; false: no memory.
bool show_as_live(PackedDib&, DovrinHandle);
