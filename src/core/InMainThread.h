#pragma once

#include <functional>

// Background threads: posts the step to the main thread and waits until it is done. What it throws
// comes out here. So does the end of the program, when nobody runs it any more.
void RunInMainThread(std::function<void()> step);
