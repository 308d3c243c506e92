#include "vrui/IModelSight.h"

#include <algorithm>

#include "core/Offered.h"
#include "vrui/PopupDialog.h"
#include "vrui/PopupDialogCanvas.h"

using namespace engine;

namespace {

// Those that tools can reach. Messages stand before them, and what opens leaves messages free.
std::vector<Ref<RectTransform>> PanelsBeside(Ref<PopupDialog> own)
{
    std::vector<Ref<RectTransform>> panels;
    for (auto& dialog : FindAll<PopupDialog>())
        if (dialog != own && !dialog->isModal && !dialog->isMessage)
            panels.push_back(dialog->Canvas()->transform.As<RectTransform>());
    return panels;
}

} // namespace

std::optional<float> WayToPanel(const RectTransform& panel, Vector3 from, Vector3 to)
{
    const Vector3 start = panel.PointToLocal(from), way = panel.PointToLocal(to) - start;
    const float part = -start.z / way.z;
    const Vector3 at = start + part * way;
    const Rect area = panel.Area();
    if (part > 0 && at.x > area.x && at.x < area.x + area.width && at.y > area.y &&
        at.y < area.y + area.height)
        return part;
    return std::nullopt;
}

Obstacles::Obstacles(Ref<PopupDialog> own) : panels(PanelsBeside(own)) {}

float Obstacles::FreeWay(Vector3 from, Vector3 to) const
{
    const auto sight = Offered<IModelSight>();
    float free = sight ? sight->FreeWay(from, to) : 1;
    for (const auto& panel : panels)
        free = std::min(free, WayToPanel(*panel, from, to).value_or(1));
    return free;
}

float Obstacles::WayIntoSight(Vector3 point, Vector3 eye) const
{
    constexpr float AROUND = 0.3f; // metres; what lies farther before it hides the hand, too
    constexpr float GAP = 0.03f;   // for thick and tilted panels
    const float away = glm::distance(eye, point);
    if (away <= AROUND)
        return 0;
    const float free = FreeWay(glm::mix(point, eye, AROUND / away), point);
    return free < 1 ? (1 - free) * AROUND + GAP : 0;
}
