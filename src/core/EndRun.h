#pragma once

// The end of the program, and of a test: first all threads end, those of connections too, since any
// of them may use a run state; then all run states go, the newest first. The engine does the same
// by itself once all objects have gone, before the GPU context goes. Main thread.
void EndRun();
