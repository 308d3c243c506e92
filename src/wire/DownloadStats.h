#pragma once
// How many bytes go over the network, second by second, for the speed text of the loading screen.

#include <atomic>
#include <mutex>

struct DownloadStats {
    class Measure {
    public:
        void Add(float value); // any thread
        // The total of the last whole second in which something was counted.
        float Get();

    private:
        std::mutex lock;          // guards what follows
        double previous_time = 0; // the whole second being counted
        float current_second_measure = 0;
        float previous_second_measure = 0;
    };
    static Measure main_upload, main_download;
    static std::atomic<bool> show_main; // the speed text is shown
};
