// "Stitch...", for each source of images: the wizard, the job, the new window.
#pragma once
#include "app/base/shell.h"

void stitch_open_images(const Context&);
void stitch_live_frames(const Context&);
void stitch_gallery_images(const Context&);
void stitch_browser_files(const Context&);
