// Denoising and enhancement of a whole image. Each tool replaces the pixels of an image of 24 bits, or of 8 bits whose
// table is a grey ramp; size, table and resolution stay. Those marked "colour" take 24 bits only.
// Status: 0 done, -1 failed (another depth, a null image), -2 no memory. Unless the status is 0 the image is as before.
// Any thread; with OpenCL switched on for the calling thread, non-local means runs there.
#pragma once
#include "platform/packed_dib.h"

// h: strength for brightness, h_color: for colour. Windows are odd sides in pixels.
int ipex_nlm_denoise(PackedDib& image, float h, float h_color, int template_window, int search_window);
int ipex_bilateral(PackedDib& image, int d, int sigma);  // diameter in pixels; sigma in space, twice as much in value
int ipex_adaptive_wiener(PackedDib& image);
int ipex_deinterlace(PackedDib& image);  // keeps every second stored row and fills in the others

enum SmoothKind { kSmoothRecursive = 1, kSmoothNormalizedConvolution = 2 };
// Colour. sigma_s in pixels, sigma_r in hundredths of the full range; 0 in either leaves the image as it is.
int ipex_edge_preserving_smooth(PackedDib& image, SmoothKind kind, int sigma_s, int sigma_r);
int ipex_detail_enhance(PackedDib& image, int sigma_s, int sigma_r);

// Darkens bright surroundings and brightens dark ones. strength 1..100 is the size of the surroundings: 100 takes in
// the shorter side of the image.
int ipex_local_color_correction(PackedDib& image, int strength);
int ipex_clahe(PackedDib& image, int strength);  // the clip limit in twentieths
int ipex_unsharp_mask(PackedDib& image, int radius, int threshold, int amount);
int ipex_laplacian_sharpen(PackedDib& image);
int ipex_amsr(PackedDib& image);  // adaptive multi-scale retinex

// Colour. A new 8-bit grey image that keeps the contrast between colours, or null and a negative status.
PackedDib ipex_decolorize(const PackedDib& image, int& status);
