// Receives stills that a network camera takes itself.
#pragma once
#include <cstdint>
#include <optional>
#include <vector>

#include "dovrin/dovrin.h"
#include "platform/types.h"

constexpr uint32_t UM_NET_SNAPSHOT = 2137;  // message with a still; its payload is a NetSnapshot

struct NetSnapshot {
  std::vector<uint8_t> data;
  std::optional<BitmapInfoHeader> header;
};

// The callback for Quorlan_Capture, which runs on a thread of the library. `window` is the number of the window that
// gets the still in a message.
void net_capture_callback(int result, const void* data, size_t length, const BitmapInfoHeader* header, void* window);

// Returns the picture of a still. Returns a null image if the camera sent none, or if the header, which can't be
// trusted, doesn't match the data.
PackedDib net_snapshot_image(const NetSnapshot&);
// Makes a still of a network camera look like the live picture: the camera sends what the sensor sees, neither mirrored
// nor grey nor inverted. The still gets 24 bits a pixel. Returns false if memory is short.
bool show_as_live(PackedDib&, DovrinHandle);
