#pragma once

// Says how the start of the main scene reaches the upper rooms (core/StartupSteps.h). To be called
// before the first scene is loaded. At the end of the program, EndRun (core/EndRun.h) follows the
// scenes and precedes the GPU context.
void OfferStartupSteps();
