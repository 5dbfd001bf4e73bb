// Opening image files. The reader follows from the file's content and the mode.
#pragma once
#include <QString>

// Opens a window on the file, or brings the one that shows it already to the front. Tells the user what failed.
bool open_image_file(const QString& path);
void open_dialog();  // "Open...": any number of files of every kind, videos too
