// The sign of recordings that were stopped, but have frames left to write: on a slow disk that takes a minute.
#pragma once

void show_last_frames();      // when there are any for longer than a moment; it goes by itself
void wait_for_last_frames();  // the same at the program's end
