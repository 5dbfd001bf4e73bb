// Small dialogs about the source of a live window. If the window closes while a dialog is open, the dialog changes
// nothing.
#pragma once
#include <QStringList>

#include "dovrin/dovrin.h"

class QWidget;

// Asks for the address of a stream, which must begin with one of these schemes. Returns nothing if the user has
// cancelled.
QString ask_address(QWidget* parent, const QStringList& schemes);

// Ask the user where to put the watermark, and how to turn it. These functions do nothing if there is no watermark.
void move_watermark(DovrinHandle, QWidget* parent);
void rotate_watermark(DovrinHandle, QWidget* parent);

// Shows the controls of a video device, where each change takes effect at once.
void show_device_controls(DovrinHandle, QWidget* parent);
void choose_device_size(DovrinHandle, QWidget* parent);
void show_source_properties(DovrinHandle, QWidget* parent);
