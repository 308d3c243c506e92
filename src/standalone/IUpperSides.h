#pragma once
// What editing without a desktop asks of rooms above: each offers its side when it starts
// (core/Offered.h).

#include <functional>
#include <memory>
#include <optional>
#include <stdexcept>
#include <string>
#include <vector>

#include "wire/QCommand.h"

class Geometry;

// A file wasn't written, and the person knows already.
struct SaveFailureShown : std::runtime_error {
    using std::runtime_error::runtime_error;
};

// Model files on this device. Paths are whole.
class IModelFiles {
public:
    virtual ~IModelFiles() = default;
    // Main thread. A name that no file has yet; `base` may be empty. None: the person has been told
    // why.
    virtual std::optional<std::string> TryGetNextFreeFileName(const std::string& base) = 0;
    // Main thread. Reads the file in slices and hands each record to
    // NetworkConn::ProcessLoadingCommandFromStandalone; then runs `done`. When it fails it tells
    // the person, and `done` never runs.
    virtual void Open(const std::string& path, std::function<void()> done) = 0;
    // Geometry thread. Wholly, or the old file stays; throws when it wasn't written. Opened groups
    // are written as they are when they are closed (geometry/OwnFrame.h), and stay open.
    virtual void Th_Save(const std::shared_ptr<Geometry>& geometry, const std::string& path) = 0;
};

// The page that lists the files of this device. Main thread.
class ILocalFileList {
public:
    virtual ~ILocalFileList() = default;
    virtual void UpdatedLocalFiles() = 0; // a file has come or changed
};

// Freehand strokes round the model. Main thread.
class INoteDisplay {
public:
    virtual ~INoteDisplay() = default;
    virtual void SetNoteLines(const std::vector<QNoteLine>& lines) = 0; // all there are
};
