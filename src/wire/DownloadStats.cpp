#include "wire/DownloadStats.h"

#include <cmath>

#include "engine/frame/Frame.h"

constinit DownloadStats::Measure DownloadStats::main_upload;
constinit DownloadStats::Measure DownloadStats::main_download;
constinit std::atomic<bool> DownloadStats::show_main = false;

void DownloadStats::Measure::Add(float value)
{
    const double second = std::floor(engine::Clock::Now());
    std::lock_guard hold(lock);
    if (second != previous_time) {
        previous_second_measure = current_second_measure;
        current_second_measure = 0;
        previous_time = second;
    }
    current_second_measure += value;
}

float DownloadStats::Measure::Get()
{
    Add(0);
    std::lock_guard hold(lock);
    return previous_second_measure;
}
