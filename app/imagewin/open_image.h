// Opens image files. The content of a file decides which reader is used. Some types can be opened only in microscope
// mode, or only in astronomy mode.
#pragma once
#include <QString>

// Opens the file in a new window. If a window shows the file already, brings that window to the front instead. Tells
// the user about a failure.
bool open_image_file(const QString& path);
void open_dialog();  // "Open..." opens any number of files of every kind, including videos
