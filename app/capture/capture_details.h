// The details of a captured picture: exposure, camera, date, place.
#pragma once
#include "dovrin/dovrin.h"
#include "morvessa/morvessa.h"

// The picture's own facts, what camera_context() has of the source, and the user's texts; each as far as the metadata
// settings let it.
CaptureInfo read_capture_info(const DovrinFacts&);
