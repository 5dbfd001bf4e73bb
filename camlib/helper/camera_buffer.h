// One raw frame on its way from the camera to the picture.
//
// The camera object owns three such buffers, its slots. The grab thread fills a slot through the helper
// (PLHlperBase::GrabOne); the delivery thread renders the frame and gives the slot back. While one of these threads
// holds a slot, nobody else touches it.
#pragma once
#include <cstdint>
#include <span>

#include "camera/geometry.h"
#include "platform/memory.h"

// The exposure that a frame was taken with.
struct Exposed {
  uint32_t time = 0;  // in microseconds
  uint16_t gain = 0;  // in percent
  uint64_t came = 0;  // time at which the frame's first samples came, by platform::tick_us
};

struct CameraBuffer {
  platform::BigBlock buffer;  // null if there was no memory; such a CameraBuffer is never filled
  uint32_t capacity = 0;      // size of buffer in bytes

  // The camera object sets the next three fields before the grab.
  uint8_t binning = 1;  // 1..4: the factor by which the frame will be binned
  // Whether binning averages the samples. Otherwise it adds them up, and limits the sum to white.
  bool binning_average = false;
  int added = 1;  // number of samples whose sum is a pixel of the live picture; 1 if none are added up

  // The grab sets the fields below.
  bool high_depth = false;  // whether samples have 16 bits
  bool roi = false;         // whether a region was asked for
  RawRect wanted;           // the region that was asked for, in pixels of the full frame at the present resolution
  RawRect transferred;      // the part that the camera sent, or an empty rectangle for the full frame
  uint8_t* data = nullptr;  // points at the first sample, inside buffer
  uint32_t bytes = 0;       // number of bytes from data on: the samples and what the camera sends behind them
  Exposed exposed;

  std::span<uint8_t> samples() { return {data, bytes}; }
};
