#include "core/NotYet.h"

#include "tools/transform/T_FixingModel.h"

void T_FixingModel::PositionModelInSpace(Controller&, bool)
{
    NotYet("fixing the model in the room");
}
void T_FixingModel::ToggleLockToChosenPosition()
{
    NotYet("fixing the model in the room");
}
bool T_FixingModel::HasSavedFixedPosition()
{
    return false;
}
