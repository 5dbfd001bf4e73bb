// The commands that ask for an angle or a size and then change the image once, without a preview.
#pragma once

class CScopeView;

void run_rotate_command(CScopeView&);
// Resizes the image. Measured lengths stay true, since the calibration and the shapes change with the image.
void run_scale_command(CScopeView&);
