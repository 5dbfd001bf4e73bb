// How the colours of a camera's samples are completed, for the rest of the run.
#pragma once

void ask_demosaic();  // the running camera takes a choice over at once
