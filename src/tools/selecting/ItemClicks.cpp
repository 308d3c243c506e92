#include "tools/selecting/ItemClicks.h"

#include "tools/selecting/SelectionWalks.h"
#include "tools/selecting/T_Select.h"

void ItemClicks::ClickedOn(const Picks::Pick& thing)
{
    last = thing;
    twice = nullptr;
}

ItemClicks::Did ItemClicks::ClickedAgain(Controller& ctrl)
{
    if (last->IsSubgroup(true)) {
        const auto group = last->IfGroup()->topggeom;
        Selection::Current().ClearSelection();
        last = nullptr;
        T_Select::ActionOpenCloseGroup(group, 0, false, true);
        return Did::OpenedGroup;
    }
    const bool third = twice.Id() == ctrl.Id();
    twice = &ctrl;
    if (last->IsSubgroup(false))
        return Did::Nothing;
    SelectionWalks::SelectAdjacents({last}, third);
    return Did::SelectedMore;
}
