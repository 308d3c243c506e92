/*
 * Reads a definition as it stands when closed, by leading its content, its subgroup placements and
 * its box from their present frame back to the definition's own.
 */
#include "geometry/OwnFrame.h"

#include "core/CheckFinite.h"
#include "geometry/Geometry.h"

OwnFrame::OwnFrame(const ComponentDefinition& cdef)
{
    const NativeFrame now = cdef.ContentFrame(), own;
    for (auto& fedef : cdef.FacesEdges())
        fedefs.push_back(cdef.drawn_places.In(fedef, now, own));
    for (auto& tdef : cdef.text_definitions)
        texts.push_back(cdef.drawn_places.In(tdef, now, own));
    // A placement depends on two frames, the parent's and that of the subgroup's content, as
    // either may stand in model coordinates.
    for (auto& [id, gdef] : cdef.subgroups())
        placements.emplace_back(id, gdef->MatrixIn({now, gdef->cdef->ContentFrame()}, {own, own}));
}

engine::Bounds OwnBounds(Geometry& geometry, ComponentDefinition& cdef)
{
    const Geometry::ReadAccess access(geometry);
    const NativeFrame frame = cdef.ContentFrame();
    const engine::Bounds bounds =
        frame.IsOwn() ? access.ComputeBounds(cdef)
                      : access.GetLocalBoundsTransformed(cdef, engine::Matrix4x4(frame.inverse));
    // A box around nothing is recognised by corners that aren't finite.
    const bool holds_something =
        CheckFinite::IsFinite(bounds.Min()) && CheckFinite::IsFinite(bounds.Max());
    return holds_something ? bounds : engine::Bounds();
}
