#pragma once
// Where the pages of material libraries come from. A library is a folder of files, each with one
// material and a small picture of it.

#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "engine/frame/Task.h"

struct PendingLoading { // one small picture that was asked for
    explicit PendingLoading(std::string filepath) : filepath(std::move(filepath)) {}
    const std::string filepath;

    // Any thread. Empty: there is none, or it can't be read.
    void Arrive(std::vector<uint8_t> picture);
    std::optional<std::vector<uint8_t>> Take(); // none: it hasn't come yet

private:
    std::mutex lock; // guards the next one
    std::optional<std::vector<uint8_t>> bytes;
};

class ISkmReader { // main thread
public:
    virtual ~ISkmReader() = default;
    // Ends when the folders are known, or when nobody can name them.
    virtual engine::Task LoadAndWaitDirectoryNames() = 0;
    virtual std::vector<std::string> GetSkmDirNames() const = 0;
    virtual std::vector<std::string> GetSkmFiles(int dirindex) const = 0; // none beyond the end
    virtual void TriggerLoadThumbnails(std::vector<std::shared_ptr<PendingLoading>> pending) = 0;
};
