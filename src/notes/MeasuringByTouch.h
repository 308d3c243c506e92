#pragma once

#include "notes/T_TapeMeasure.h"

// "90°", "45.5°", or "~ 33.3°" if there is more to it.
std::string AngleText(double degrees);
