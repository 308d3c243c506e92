#pragma once
// The engine that edits a local model on the headset, without a desktop. It takes the edits in
// place of a connection from the moment it gives itself to NetworkConn until the next model.

#include <functional>

#include "wire/KBase.h"

class IStandaloneHandler {
public:
    virtual ~IStandaloneHandler() = default;
    virtual void ExecuteOperations(const RecordList& operations) = 0;
    virtual bool CanExecute(const KBase& operation) const { return true; }
    // Queues a save; false: there is nothing new to save.
    virtual bool IssueAutoSave() = 0;
    virtual void FileWasDeleted() {} // saves that wait don't run any more
};
