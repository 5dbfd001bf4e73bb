// Opens cameras, files and streams. There is at most one live or playback window, and it shows one source at a time.
#pragma once
#include <QString>
#include <QUrl>

#include "dovrin/dovrin.h"

// Opens a video file in a playback window, and any other source in a live window. If another source is running, tells
// the user to close it first.
void open_source(const DovrinDeviceInfo&);
bool open_video(const QString& path);  // returns false if the name isn't that of a video, or if there is no such file
void open_url();                       // asks the user for the address of a stream and opens the stream
// Converts a typed address to a URL. If the address isn't valid because its login contains characters that are
// forbidden in a URL, everything up to the last "@" counts as the login.
QUrl typed_url(const QString&);
// Returns the part of an address that is stored for the next start: without anything that may be a login.
QString address_to_keep(const QUrl&);
void open_broadcast();

void start_devices();  // loads the camera libraries; called before the main frame exists
// Tells the user if a library is missing, lists the cameras, and opens the first one if asked to.
void show_devices(bool open_first);
void stop_devices();
