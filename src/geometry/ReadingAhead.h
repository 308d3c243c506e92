#pragma once
// Reads the next definitions on threads of its own while the geometry thread applies this one.
// Reading changes nothing, so only the order in which they are taken counts.

#include <deque>
#include <memory>
#include <mutex>

#include "geometry/DefinitionBuilder.h"

class ReadingAhead {
public:
    class Definition { // on its way
    public:
        explicit Definition(DefinitionRecord record) : record(std::move(record)) {}
        const DefinitionRecord record;

    private:
        friend class ReadingAhead;
        bool done = false;
        std::unique_ptr<DefinitionBuilder> builder;
    };

    // Not for few bytes, nor when the definition's old content has a say.
    static bool Pays(const DefinitionRecord& record)
    {
        return record.flags && record.rawdata.size() > 4096;
    }

    explicit ReadingAhead(GeomBkgndThread& thread) : thread(thread) {}
    // Main thread, in the order in which they will be taken.
    void Add(std::shared_ptr<Definition> next);
    // Geometry thread, in the definition's turn. None: read it now, for nobody has, or could.
    std::unique_ptr<DefinitionBuilder> Take(Definition& definition);

private:
    void StartReader(); // if there is room and work for one more; with the lock
    void Read();

    GeomBkgndThread& thread;
    std::mutex lock; // guards what follows, and what definitions don't show
    std::condition_variable_any changed;
    std::deque<std::shared_ptr<Definition>> waiting;
    int readers = 0;       // they end when there is nothing to do
    size_t bytes_read = 0; // of payloads that wait for their turn
};
