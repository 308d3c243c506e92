#pragma once
// The patterns of dashed edges, for all models: one texture array, and how often each pattern
// repeats in a metre of the world. Main thread.

void FixDashedEdgeScale(float model_scale); // whenever the model's scale has changed
