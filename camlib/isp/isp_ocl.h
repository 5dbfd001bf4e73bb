// Runs the pipeline on the graphics processor: frames are uploaded as they come, and drawn into the caller's texture
// when the caller wants. The comment above ZentrixSharedTexture tells which steps of the pipeline run there. The
// comment in isp.h tells which threads may call these functions, and what a null pipeline does.
#pragma once
#include "camlib/isp/isp.h"
#include "camlib/ocl/ocl_pipeline.h"

// Call this after isp_put_bayer_phase. Returns false if the device, the texture or the camera isn't suitable: then the
// CPU renders.
bool isp_open_ocl(IspPipeline*, const OclTarget&);
void isp_close_ocl(IspPipeline*);  // waits for the frame that is being drawn, and doesn't touch the texture afterwards
bool isp_ocl_active(const IspPipeline*);

// Sends a frame into a free buffer, or in the place of the oldest frame that waits. region is the part of the frame
// that the samples hold; it begins at an even row and column.
bool isp_upload_frame(IspPipeline*, const IspRaw&, const PictureRect* region, const Taken& taken = {});
void isp_drop_uploaded(IspPipeline*);
// Draws the oldest frame that waits, and passes its measurements, such as histograms, to the IspClient. Returns the
// `taken` that isp_upload_frame got with this frame, or nothing if no frame waits or the device failed.
std::optional<Taken> isp_run_ocl(IspPipeline*);
