#include "tools/snapping/RedoSelection.h"

#include "core/FreeInBackground.h"
#include "core/RunState.h"
#include "tools/snapping/Selection.h"

namespace {

struct Memory {
    enum { Empty, Saved, BoxBegun } state = Empty;
    std::vector<Selection::Pick> saved_selection;
    IdentityToken saved_version; // of the selection that it left behind
};
RunState<Memory> memory;

} // namespace

void RedoSelection::Reset()
{
    if (!memory->saved_selection.empty())
        FreeInBackground(std::make_shared<const std::vector<Selection::Pick>>(
            std::exchange(memory->saved_selection, {})));
    *memory = {};
}

bool RedoSelection::CanRestoreLater()
{
    if (memory->state != Memory::Saved)
        return false;
    if (memory->saved_version == Selection::Current().currently_selected.Version())
        return true;
    Reset();
    return false;
}

void RedoSelection::SaveAndClearSelection()
{
    auto& selected = Selection::Current().currently_selected;
    memory->saved_selection = selected.Replace({});
    memory->saved_version = selected.Version();
    memory->state = Memory::Saved;
}

void RedoSelection::StartBoxSelectionNow()
{
    if (CanRestoreLater())
        memory->state = Memory::BoxBegun;
}

void RedoSelection::RedoIfPossible()
{
    if (memory->state == Memory::BoxBegun) {
        auto& selected = Selection::Current().currently_selected;
        selected.Replace(std::exchange(memory->saved_selection, {}));
    }
    Reset();
}
