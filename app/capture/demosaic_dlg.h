// The dialog for the demosaicing method of USB cameras.
#pragma once
#include "app/base/setting.h"

// The values are stored, and the camera library uses the same ones.
enum class DemosaicMethod { Bilinear, Vng, Ppg, Ahd };
inline constexpr Setting<DemosaicMethod> kDemosaic{"Settings", "Demosaic", DemosaicMethod::Bilinear,
                                                   DemosaicMethod::Ahd};

void ask_demosaic();  // each choice takes effect on the running camera at once, and Cancel restores the former method
