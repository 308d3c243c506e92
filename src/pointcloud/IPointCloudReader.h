#pragma once
// Where the files of a cloud come from. Names are relative to the cloud's folder.

#include <functional>
#include <stdexcept>
#include <string>

#include "wire/RawBytes.h"

// The cloud was taken away while somebody waited for one of its files. Threads that meet it end
// without a word.
class ReaderClosed : public std::runtime_error {
public:
    ReaderClosed() : runtime_error("the cloud has gone") {}
};

class IPointCloudReader {
public:
    virtual ~IPointCloudReader() = default;

    // Any thread but the main one. Waits for the whole file; empty when it holds nothing, or when
    // the desktop hasn't got it. A ping only tells that the file will be needed soon, and returns
    // at once.
    virtual RawBytes ReadAllBytes(const std::string& path, bool ping_only) = 0;
    // Any thread. Asks for the file, and runs `then` once it has come: at once, or on the thread
    // that brings it. Never, when the cloud goes before.
    virtual void WhenArrived(const std::string& path, std::function<void()> then) = 0;
    // Main thread: a file has come from outside.
    virtual void GotData(const std::string& basepath, const std::string& path,
                         const RawBytes& rawdata) = 0;
    // Any thread, for good: whoever waits gets ReaderClosed.
    virtual void Close() = 0;
    virtual std::string Name() const = 0; // of its class, for the log
};
