#include "standalone/CSelection.h"

void CSelection::Clear()
{
    *this = {};
}

void CSelection::ClearFaces()
{
    _sel_faces.clear();
    marker_back_front = 0;
    subfaces_origins.clear();
}

void CSelection::AddSubface(const FaceRef& fdef, ContentEdit& cedit)
{
    Add(fdef);
    subfaces_origins.insert_or_assign(fdef, &cedit);
}

ContentEdit* CSelection::TryGetFaceDefinitionOrigin(const FaceRef& fdef) const
{
    auto found = subfaces_origins.find(fdef);
    return found == subfaces_origins.end() ? nullptr : found->second;
}

OrderedMap<FaceRef, CSelection::ESide> CSelection::FacesWithSideMarker() const
{
    OrderedMap<FaceRef, ESide> sides;
    for (size_t i = 0; i < _sel_faces.size(); i++) {
        const ESide here = i < marker_back_front ? ESide::OnlyBack : ESide::OnlyFront;
        auto [side, first] = sides.emplace(_sel_faces[i], here);
        if (!first && side->second != here)
            side->second = ESide::BothSides;
    }
    return sides;
}
