// Saving what an image window shows. All functions tell the user what went wrong; a failed save leaves the old file as
// it was and the window modified.
#pragma once
#include <QSize>
#include <QString>

#include "morvessa/morvessa.h"

class CScopeView;
class QWidget;
struct TakenPicture;
struct ImageToName;

// Result bits of SaveImageAs; 0: failed.
constexpr int kLayersKept = 1;  // nothing of the layers is lost: written, or there are none
constexpr int kImageWritten = 2;
constexpr int kWantContainer = 4;  // the user prefers a format that keeps the layers: nothing was written
constexpr int kSaveCancelled = 8;

TakenPicture take_picture(CScopeView&);

// Writes the picture with the window's layers by the path's extension; neither path nor modified marks of the window
// change. No part is busy: a preview, handle or half-drawn shape would get into the file.
int SaveImageAs(CScopeView&, TakenPicture, const QString& path, const SaveOptions&);

// It has no file, or one that must not be written over: of a type that can't be written, or with more than it shows.
bool needs_name(const CScopeView&);
bool save_view(CScopeView&);     // "Save": what has changed to its own file, else save_view_as; false: not saved
bool save_view_as(CScopeView&);  // asks for the name; an image window takes the file
bool quick_save(CScopeView&);    // a name by the settings, without a dialog
bool SaveWithOptions(CScopeView&, const QString& path);  // the user's options; an image window takes the file
// For batches. To the window's own file; to a copy beside it, under a free name, where that one must not be written
// over or can't keep the layers.
bool save_in_batch(CScopeView&);
// To a new file, named by the settings.
bool save_in_folder(CScopeView&, const QString& folder);

// Marks the windows whose picture was in this file and is in none any more.
void file_replaced(const QString& path);

ImageToName image_to_name(const CScopeView&, const CaptureInfo&);  // for a file name by the settings
QString name_to_save(const CScopeView&);                           // its title; a live picture is another one each time
SaveOptions view_save_options(const CScopeView&);  // the user's, with the container variant of this window's file
bool can_save(const CScopeView&);                  // an image, or a live frame that can be grabbed
