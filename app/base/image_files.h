// Image files as the running mode treats them: their types, names and options, and the one way to write them.
// User-interface thread only.
#pragma once
#include <QList>
#include <QSize>
#include <QString>
#include <QStringList>

#include "morvessa/morvessa.h"

class QWidget;

bool opens_here(FormatId);  // is it a type of this mode? Also from other threads
// Types that this mode saves pictures in, in the order in which lists show them.
QList<FormatId> picture_formats();
FormatId raw_format();                    // that raw frames get
QString format_extension(FormatId);       // of new files
QString format_filter(FormatId);          // "JPEG|*.jpg;*.jpeg|", for ui::choose_file
FormatId format_of(const QString& path);  // by its extension
// "wmv;avi" as filters have it: "*.wmv;*.avi".
QString file_patterns(const QString& extensions);

// File types of naming dialogs: "png (...)"; a raw capture has one only.
QStringList list_writable_formats();
QStringList list_raw_formats();

// Options of an image file as the user's settings have them.
SaveOptions save_options();
void store_save_options(const SaveOptions&);
// The type that captured images are saved as, without the dot; the mode's usual one where it doesn't write the stored.
QString capture_extension();
bool file_can_keep_layers(const QString& path, size_t layer_bytes);
// The extension that images are saved with; another one where it can't keep the layers or hold the image.
QString GetSaveExtension(size_t layer_bytes, QSize image, QString extension = capture_extension());

QString with_extension(const QString& path, const QString& extension);  // in place of its own
QStringList& files_to_come();  // the paths of those that a thread has yet to write
// The path with "(2)", "(3)" ... or from `first` on before the extension, when such a file exists or is to come.
QString free_path(const QString& path, unsigned first = 2, const QStringList& to_come = files_to_come());
// Morvessa_Save; a large picture is written on a thread, under a progress dialog. It tells nobody of `error`.
bool write_image_file(QWidget* parent, const QString& path, const ImageFile&, const SaveOptions&, std::string& error);
