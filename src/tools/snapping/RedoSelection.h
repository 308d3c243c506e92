#pragma once
// What was selected before a click in empty space: the next such click brings it back, unless the
// selection or the model has changed in between. Main thread.

struct RedoSelection {
    static void Reset(); // nothing to bring back
    static bool CanRestoreLater();
    static void SaveAndClearSelection();
    // A press in empty space begins a box. If it ends as a click that caught nothing,
    // RedoIfPossible brings the selection back.
    static void StartBoxSelectionNow();
    static void RedoIfPossible();
};
