// What is known about the taking of a picture, from the camera and from the user's metadata settings.
#pragma once
#include <QString>

#include "morvessa/morvessa.h"

// Of the source in camera_context(); binning counts that of the live picture.
CaptureInfo read_capture_info(const QString& device_name);

// The exposure of a device that counts in powers of two of a second.
void set_log2_exposure(CaptureInfo&, int n);
