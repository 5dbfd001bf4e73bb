// What is known about the taking of a picture, from the camera and from the user's metadata settings.
#pragma once
#include <QDateTime>
#include <QString>

#include "morvessa/morvessa.h"

// Both of the source in camera_context(), for a live frame or for a still. came: when the camera sent it.
CaptureInfo read_capture_info(const QString& device_name, bool still, const QDateTime& came);
double capture_calibration(bool still);  // pixels per metre at the current magnification; 0: none

// The exposure of a device that counts in powers of two of a second.
void set_log2_exposure(CaptureInfo&, int n);
