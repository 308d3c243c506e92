#include "vrui/IModelSight.h"

#include <algorithm>

#include "core/Offered.h"

using namespace engine;

float NearerToBeSeen(Vector3 head, std::span<const Vector3> points)
{
    constexpr float AROUND = 0.3f; // metres; what lies farther before it hides the hand, too
    constexpr float GAP = 0.01f;   // before a face
    const auto sight = Offered<IModelSight>();
    float nearer = 1;
    if (!sight)
        return nearer;
    for (const Vector3& point : points) {
        const float away = glm::distance(head, point);
        if (away <= AROUND)
            continue;
        const float free = sight->FreeWay(glm::mix(point, head, AROUND / away), point);
        if (free < 1)
            nearer = std::min(nearer, (away - (1 - free) * AROUND - GAP) / away);
    }
    return nearer;
}
