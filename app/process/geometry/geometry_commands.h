// The commands that ask for an angle or a size and then change the image once, without a preview.
#pragma once

class CScopeView;

void run_rotate_command(CScopeView&);
void run_scale_command(CScopeView&);  // lengths stay true, since calibration and shapes change with the picture
