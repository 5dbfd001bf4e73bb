// A small window that shows how many frames of a stopped recording still have to be written. On a slow disk that may
// take a minute.
#pragma once

void show_last_frames();  // shows the window unless all frames are written within a moment; the window closes by itself
// Waits at the end of the program until all frames are written or the user closes the window.
void wait_for_last_frames();
