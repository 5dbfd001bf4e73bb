// Speed of the analysis engines against OpenCV's own ways, as lines "ratio: WHAT = NUMBER". For the benchmark program.
#pragma once

void print_engine_timings();
