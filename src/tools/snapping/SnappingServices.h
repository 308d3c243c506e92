#pragma once
// What the tool frame asks of snapping and selection. Main thread.

#include "tools/framework/ISnapping.h"

// From the start of the main scene on.
void OfferSnapping();
