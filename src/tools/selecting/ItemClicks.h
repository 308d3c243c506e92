#pragma once
// Several clicks on one thing: a double click opens a group, or selects what is next to a face; a
// triple one selects all that hangs together with it. A tool that selects has one of these for both
// hands, and tells it each first click. Main thread.

#include "tools/snapping/Picks.h"
#include "vrui/Controller.h"

class ItemClicks {
public:
    enum class Did { Nothing, OpenedGroup, SelectedMore };

    // None: the hand has clicked into empty space, or passed other things since.
    void ClickedOn(const Picks::Pick& thing);
    void Forget() { ClickedOn(nullptr); }
    bool IsOnThing() const { return bool(last); }
    bool IsOn(const Picks::Pick& thing) const { return last && thing && last->SameAs(*thing); }
    // The next click on it. Nothing: it is a picture.
    Did ClickedAgain(Controller& ctrl);

private:
    Picks::Pick last;
    engine::Ref<Controller> twice; // whose last click on it was a double one
};
