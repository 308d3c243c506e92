#pragma once

// The scene that the program loads first. It goes on to "Scene 1" by itself.
inline constexpr const char* FIRST_SCENE = "Loader";

// Says how the start of the main scene reaches the upper rooms (core/StartupSteps.h). To be called
// before the first scene is loaded.
void OfferStartupSteps();
