#pragma once

// The end of the program, and of a test: first all background threads end (BkgndThread::EndAll),
// then all run states go, the newest first. Main thread, after the scenes and before the GPU
// context.
void EndRun();
