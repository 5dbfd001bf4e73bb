// EdfMethod::Frequency: the mean of all images, aligned with the first one and weighted by their sharpness. A place
// counts as sharper the more a sharpening filter changes it.
#pragma once
#include <functional>
#include <optional>
#include <vector>

#include "imaging/edf/frame.h"
#include "imaging/edf/stack.h"
#include "platform/change.h"

// Aligns an image with the reference, as RegistrationMatcher::align does. Called on several threads at once.
using EdfRegister = std::function<Result(PackedDib& image, std::vector<uint8_t>& coverage)>;

// Fuses the stack into one image. `places` has a value for each image whose place is known: it tells where the
// reference's pixels lie in that image. All other images are aligned by the function that `describe` returns for the
// reference. Throws EdfStop if the stack can't be fused, or if the user cancels.
PackedDib edf_fft_fuse(EdfStack& stack, const std::vector<std::optional<EdfPlace>>& places,
                       const std::function<EdfRegister(const PackedDib& reference)>& describe);

// Returns a function for the parameter `describe` of edf_fft_fuse. It aligns images by the features that they share
// with the reference.
std::function<EdfRegister(const PackedDib&)> edf_feature_registration(const std::atomic<bool>& cancel);

// For EdfOptions::auto_ref: makes the image of average entropy the reference. The reference is always the first image,
// so the chosen image changes places with the first one.
void edf_choose_reference(EdfStack& stack);
