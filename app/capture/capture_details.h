// Collects the details of a captured picture: exposure, camera, date, place.
#pragma once
#include "dovrin/dovrin.h"
#include "morvessa/morvessa.h"

// Returns what is known about the picture and its source (camera_context()), and the texts that the user has entered.
// The settings for metadata choose which of these details are included.
CaptureInfo read_capture_info(const DovrinFacts&);
