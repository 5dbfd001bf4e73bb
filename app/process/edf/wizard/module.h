// What focus stacking gives to the application: "EDF...", for each source of images.
#pragma once
#include "app/base/shell.h"

const Module& edf_module();
