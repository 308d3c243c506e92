#pragma once
// What one use of a tool has found: its picks, points and typed lengths, in one object. A tool
// makes it on the press; the driver lets it go, whichever way the use ends, so no tool forgets
// anything itself or holds on to a model that has gone.
//
//     struct NewLine { Pick start, end; TypedLength length; };
//     PerUse<NewLine> line{*this}; // a field of the tool
//
//     line.Begin({.start = closest}); // on the press: find everything first, then begin
//     line->end = closest;            // in HandleDrag and HandleAccept
//     if (line) …                     // in what is also called between two uses: see ToolBase.h
//
// Main thread.

#include <optional>
#include <stdexcept>

class ToolBase;

class PerUseBase { // as the driver sees it
public:
    explicit PerUseBase(ToolBase& tool);
    PerUseBase(const PerUseBase&) = delete;
    virtual ~PerUseBase() = default;
    virtual void LetGo() = 0;
};

template <class T>
class PerUse final : PerUseBase {
public:
    explicit PerUse(ToolBase& tool) : PerUseBase(tool) {}

    // In HandleHover, before it answers true; and in ContinueDragAfterAccept for the next use.
    // There the old object stays, unless a new one begins. After a hover that answers false nobody
    // lets go.
    T& Begin(T found = {})
    {
        current.emplace(std::move(found));
        return *current;
    }
    explicit operator bool() const { return current.has_value(); }
    T* operator->() { return &**this; }
    const T* operator->() const { return &**this; }
    T& operator*()
    {
        Check();
        return *current;
    }
    const T& operator*() const
    {
        Check();
        return *current;
    }

private:
    void Check() const
    {
        if (!current)
            throw std::logic_error("the tool is not in use");
    }
    void LetGo() override { current.reset(); }
    std::optional<T> current;
};
