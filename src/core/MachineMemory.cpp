#include "core/MachineMemory.h"

#include <algorithm>
#include <fstream>
#include <new>
#include <string>

#include <unistd.h>

#include "engine/platform/Device.h"

static bool HardlyAnyIsLeft(int64_t memory)
{
    constexpr int64_t ENOUGH = 512 << 20; // a sixteenth of a large machine holds whole towns
    std::ifstream facts("/proc/meminfo");
    for (std::string word; facts >> word;)
        if (word == "MemAvailable:") {
            int64_t kib = 0;
            return facts >> kib && kib * 1024 < std::min(memory / 16, ENOUGH);
        }
    return false; // this system doesn't tell
}

void RequireMemory()
{
    const int64_t memory = engine::Facts().memory;
    int64_t pages = 0, held = 0;
    std::ifstream("/proc/self/statm") >> pages >> held;
    if (held * sysconf(_SC_PAGESIZE) > memory / 3 * 2 || HardlyAnyIsLeft(memory))
        throw std::bad_alloc();
}
