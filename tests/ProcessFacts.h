#pragma once
// What the system says of a process, for benchmarks: memory that is really in use, whichever
// allocator hands it out, and the work of all threads.

#include <malloc.h>
#include <time.h>

#include <fstream>
#include <stdexcept>
#include <string>

inline double StatusBytes(const std::string& name, const std::string& process = "self")
{
    std::ifstream status("/proc/" + process + "/status");
    for (std::string word; status >> word;)
        if (word == name) {
            double kib = 0;
            status >> kib;
            return kib * 1024;
        }
    throw std::runtime_error("no " + name);
}

inline double ResidentBytes() // of this process, without what it has freed
{
    malloc_trim(0);
    return StatusBytes("VmRSS:");
}

inline double CpuSeconds(int process) // of all its threads so far
{
    clockid_t clock;
    timespec time{};
    if (clock_getcpuclockid(process, &clock) != 0 || clock_gettime(clock, &time) != 0)
        throw std::runtime_error("no processor time of " + std::to_string(process));
    return double(time.tv_sec) + double(time.tv_nsec) * 1e-9;
}
