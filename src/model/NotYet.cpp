#include "model/NotYet.h"

#include "core/NotYet.h"
#include "engine/frame/Task.h"
#include "model/Model.h"
#include "render/TableauChanger.h"

using namespace engine;

namespace {

Task Leave(double after_seconds)
{
    co_await Seconds(after_seconds);
    TableauChanger::UpdateTableau(TableauChanger::Outside);
}

} // namespace

void LeaveWarehouseWithoutFading(Model& model, float after_seconds)
{
    NotYet("fading when the model leaves the room");
    constexpr double SAFELY_BLACK = 0.01;
    StartTask(Ref<Component>(&model), Leave(double(after_seconds) + SAFELY_BLACK));
}
