#pragma once

// The end of the program, and of a test: first all background threads end (BkgndThread::EndAll),
// then all run states go, the newest first. The engine calls it by itself once all objects have
// gone, before the GPU context goes. Main thread.
void EndRun();
