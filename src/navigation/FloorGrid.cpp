#include "navigation/FloorGrid.h"

#include "engine/scene/Template.h"

using namespace engine;

ENGINE_COMPONENT(FloorGrid)

void FloorGrid::OnCreated()
{
    for (int row = 0; row < rows; row++)
        for (int column = 0; column < columns; column++) {
            auto point = Instantiate(gridPoint);
            point->transform->SetPosition(pointSpacing * Vector3(column, 0, row));
            point->transform->SetRotation(Euler({90, 0, 0}));
            point->transform->SetParent(transform);
        }
    gridPoint->SetActive(false);
    transform->SetPosition(-0.5f * pointSpacing * Vector3(columns, 0, rows));
}
