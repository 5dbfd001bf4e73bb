// Small dialogs about the source of a live window. Where its window closes meanwhile they change nothing.
#pragma once
#include <QStringList>

#include "dovrin/dovrin.h"

class QWidget;

// The address of a stream, which begins with one of these schemes. Empty: cancelled.
QString ask_address(QWidget* parent, const QStringList& schemes);

// Where the watermark stands, and how it is turned. Nothing opens without one.
void move_watermark(DovrinHandle, QWidget* parent);
void rotate_watermark(DovrinHandle, QWidget* parent);

void show_device_controls(DovrinHandle, QWidget* parent);  // of a video device; each change acts at once
void choose_device_size(DovrinHandle, QWidget* parent);
void show_source_properties(DovrinHandle, QWidget* parent);
