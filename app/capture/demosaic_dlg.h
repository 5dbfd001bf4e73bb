// The dialog for the demosaicing method of USB cameras.
#pragma once
#include "app/base/setting.h"

// The values are stored in the settings, and the camera library uses the same values.
enum class DemosaicMethod { Bilinear, Vng, Ppg, Ahd };
inline constexpr Setting<DemosaicMethod> kDemosaic{"Settings", "Demosaic", DemosaicMethod::Bilinear,
                                                   DemosaicMethod::Ahd};

// Shows the dialog; each choice takes effect on the running camera at once, and Cancel restores the former method.
void ask_demosaic();
