// Collects the details of a captured picture: exposure, camera, date, place.
#pragma once
#include "dovrin/dovrin.h"
#include "morvessa/morvessa.h"

// Returns the known details of the picture and of its source (camera_context()), and the user's texts, as far as the
// settings for metadata allow each.
CaptureInfo read_capture_info(const DovrinFacts&);
