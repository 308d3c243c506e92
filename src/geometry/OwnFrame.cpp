#include "geometry/OwnFrame.h"

OwnFrame::OwnFrame(const ComponentDefinition& cdef)
{
    const NativeFrame now = cdef.ContentFrame(), own;
    for (auto& fedef : cdef.FacesEdges())
        fedefs.push_back(cdef.drawn_places.In(fedef, now, own));
    for (auto& tdef : cdef.text_definitions)
        texts.push_back(cdef.drawn_places.In(tdef, now, own));
    for (auto& [id, gdef] : cdef.subgroups())
        placements.emplace_back(id, gdef->MatrixIn({now, gdef->cdef->ContentFrame()}, {own, own}));
}
