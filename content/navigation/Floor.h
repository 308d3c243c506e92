#pragma once

// Faint dots on the floor of the first scene, so that the person doesn't float in the sky.
void AddFloorGrid();
