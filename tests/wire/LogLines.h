#pragma once
// What the program logs while this lives.

#include <mutex>
#include <string>

#include "engine/frame/Log.h"

class LogLines {
public:
    LogLines()
        : token(engine::Log::Listen([this](const engine::LogLine& line) {
              std::lock_guard hold(lock);
              text += line.text + "\n";
          }))
    {
    }
    ~LogLines() { engine::Log::Unlisten(token); }
    bool Has(const std::string& part)
    {
        std::lock_guard hold(lock);
        return text.find(part) != text.npos;
    }

private:
    std::mutex lock;
    std::string text;
    uint64_t token;
};
