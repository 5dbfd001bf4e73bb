// "EDF...", for each source of images: the wizard, the job, the new window.
#pragma once
#include "app/base/shell.h"

void fuse_open_images(const Context&);
void fuse_live_frames(const Context&);
void fuse_gallery_images(const Context&);
void fuse_browser_files(const Context&);
