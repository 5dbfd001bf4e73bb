// Reading and writing an image file for a window. Large ones, which take seconds, have a progress dialog with Cancel.
#pragma once
#include <QString>

#include "morvessa/morvessa.h"

class QWidget;

// False: cancelled, or failed, which the user has been told. A file of that name is as it was then.
bool write_image_file(QWidget* parent, const QString& path, const ImageFile&, const SaveOptions&);
bool read_image_file(QWidget* parent, const QString& path, ImageFile&);
void tell_not_opened(QWidget* parent, const QString& path, const std::string& why);
