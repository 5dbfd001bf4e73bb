// Opens cameras, files and streams for the user, each in the only live or playback window.
#pragma once
#include <QString>
#include <QUrl>

#include "dovrin/dovrin.h"

// Opens a video file in a playback window, and any other source in a live window. If another source is running, tells
// the user to close it first.
void open_source(const DovrinDeviceInfo&);
bool open_video(const QString& path);  // returns false if the name isn't that of a video, or if there is no such file
void open_url();                       // asks the user for the address of a stream and opens the stream
// Converts a typed address, whose login may contain characters that URLs forbid: the login ends at the last "@".
QUrl typed_url(const QString&);
// Returns the part of an address that is stored for the next start: without anything that may be a login.
QString address_to_keep(const QUrl&);
void open_broadcast();

void start_devices();                // loads the camera libraries; called before the main frame exists
void show_devices(bool open_first);  // tells the user if a library is missing, and lists the cameras
void stop_devices();
