// The dialog for the demosaicing method of USB cameras.
#pragma once
#include "app/base/setting.h"

enum class DemosaicMethod { Bilinear, Vng, Ppg, Ahd };  // stored, and as the camera library counts them
inline constexpr Setting<DemosaicMethod> kDemosaic{"Settings", "Demosaic", DemosaicMethod::Bilinear,
                                                   DemosaicMethod::Ahd};

void ask_demosaic();  // the running camera takes a choice over at once
