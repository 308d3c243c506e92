#include "tools/snapping/Picks.h"

#include "core/Options.h"
#include "engine/frame/Log.h"
#include "tools/overlays/O_Instanced.h"
#include "tools/overlays/O_Pointer.h"
#include "tools/overlays/StaticGroupFrames.h"
#include "tools/snapping/ClosestFinder.h"
#include "tools/snapping/Selection.h"
#include "tools/snapping/SnappingTool.h"

using namespace engine;

namespace {

constexpr double EPSILON = 1e-5, EPSILON2 = EPSILON * EPSILON; // metres
constexpr Color BLACK{0, 0, 0, 1};

Quaternion LookAlong(const Vector3d& direction)
{
    return Look(Vector3(direction));
}

// Frames don't wait for it: tests as false while the geometry changes.
Geometry::ReadHandle ReadNow(const std::shared_ptr<Geometry>& geometry)
{
    return geometry->TryReadAccess();
}

} // namespace

// ── The selection's overlays ──

O_InstancedThickEdges& Picks::Select::InstancedSelection::Edges()
{
    if (!oi_edges)
        oi_edges = OverlayDrawing::ManyBoldLines(color);
    return *oi_edges;
}

O_InstancedSelFaces& Picks::Select::InstancedSelection::Faces()
{
    if (!oi_selfaces)
        oi_selfaces = OverlayDrawing::OverlayInstanced(Selection::Current().instancedSelFacesPrefab,
                                                       Selection::GetSelectedFaceMaterial(color));
    return *oi_selfaces;
}

// ── Every pick ──

bool Picks::Select::AdjustAtDistance(const Vector3d& center, double distance)
{
    const Vector3d before = GetPoint();
    const auto wanted = GetSubspace()->AdjustAtDistance(center, before, distance);
    if (!wanted)
        return false;
    Adjust(*wanted);
    if (Vector3d::Distance2(*wanted, GetPoint()) < EPSILON2)
        return true;
    Adjust(before);
    return false;
}

Picks::Pick Picks::Select::GiveUpSelection(const Vector3d& point)
{
    return std::make_shared<SelectVoid>(point);
}

std::string Picks::Select::GetText(const std::string& prefix) const
{
    const auto& guide = SnappingTool::explicit_guide_point();
    if (guide && guide->GetPosition() == GetPoint())
        return prefix + "guide point";
    return _GetText(prefix);
}

Ref<O_Pointer> Picks::Select::FlashSnatchIcon(bool includes_void)
{
    if (!includes_void && IsVoid())
        return {};
    Quaternion rotation{1, 0, 0, 0};
    const int code = GetSnatchIcon(rotation);
    const auto selection = SceneLoader::Get<Selection>();
    const auto& icons = code & SnapCodes::_SN_IN_GROUP ? selection->snatchIconGroupPrefabs
                                                       : selection->snatchIconPrefabs;
    return OverlayDrawing::OverlayPointer(GetPoint(), rotation,
                                          icons.at(size_t(code & ~SnapCodes::_SN_IN_GROUP)));
}

std::optional<FaceEdgeList> Picks::Select::GetFaceEdgeDefinitions()
{
    const Geometries found = GetAbstractGeometries(false);
    if (!found)
        return std::nullopt;
    FaceEdgeList definitions;
    for (const auto& geometry : *found)
        definitions.push_back(geometry->GetFaceEdgeDefinition());
    return definitions;
}

// ── Corners ──

int Picks::SelectVertex::GetSnatchIcon(Quaternion&) const
{
    return SnapCodes::SN_VERTEX;
}

bool Picks::SelectVertex::SameAs(const Select& other) const
{
    auto vertex = other.IfCorner();
    return vertex && Vector3d::Distance2(position, vertex->position) < EPSILON2;
}

std::vector<std::shared_ptr<Picks::SelectAlongEdge>>
Picks::SelectVertex::FindEdges(const Geometry::ReadAccess&)
{
    std::vector<std::shared_ptr<SelectAlongEdge>> edges;
    if (!fegeoms)
        return edges;
    for (const auto& one : *fegeoms)
        for (const SymEdge& edge : one->Definition().EnumEdges()) {
            if (edge.v1 == position)
                edges.push_back(std::make_shared<SelectAlongEdge>(edge.v1, edge.v2, 0, true));
            else if (edge.v2 == position)
                edges.push_back(std::make_shared<SelectAlongEdge>(edge.v2, edge.v1, 0, true));
        }
    return edges;
}

void Picks::SelectVertex::FlashHiddenEdges()
{
    if (!fegeoms || fegeoms->empty())
        return;
    const auto geometry = fegeoms->front()->group_geom->geometry.lock();
    if (!geometry)
        return;
    auto access = ReadNow(geometry);
    if (!access)
        return;
    std::vector<SymEdge> hidden; // from here
    auto add_hidden = [&](const std::vector<SymEdge>& edges) {
        for (const SymEdge& edge : edges)
            if (edge.v1 == position || edge.v2 == position)
                hidden.push_back(edge.v1 == position ? edge : edge.Reverse());
    };
    if (GetOptionShowEdges()) {
        const auto black = OverlayDrawing::ManyLines(Selection::GetMaterial(BLACK));
        for (const auto& one : *fegeoms) {
            if (const FaceDefinition* face = one->Definition().IfFace())
                add_hidden(face->EnumHiddenEdges());
            one->Definition().ForEachEdge(
                [&](const SymEdge& edge) { black->Add(edge.v1, edge.v2); }, true);
        }
    } else {
        for (const auto& one : *fegeoms)
            add_hidden(one->Definition().EnumEdges());
    }
    OverlayDrawing::OverlayHiddenEdges(hidden);
}

// ── Edges ──

double Picks::SelectAlongEdge::FractionNearest(const Vector3d& p1, const Vector3d& p2,
                                               const Vector3d& target)
{
    const Vector3d along = p2 - p1;
    const double length2 = along.sqrMagnitude();
    return length2 > 0 ? std::clamp(Vector3d::Dot(along, target - p1) / length2, 0.0, 1.0) : 0;
}

void Picks::SelectAlongEdge::_AdjustFraction(double new_fraction)
{
    fraction = new_fraction;
    if (std::abs(fraction - 0.5) < 1e-5) {
        fraction = 0.5;
        exact_fraction = true;
    }
}

void Picks::SelectAlongEdge::Adjust(const Vector3d& target)
{
    if (!exact_fraction)
        _AdjustFraction(FractionNearest(p1, p2, target));
}

Subspace Picks::SelectAlongEdge::GetSubspace() const
{
    if (exact_fraction || p1 == p2)
        return SinglePoint(GetPoint()).Shared();
    return Line(p1, (p2 - p1).normalized()).Shared();
}

std::string Picks::SelectAlongEdge::_GetText(const std::string& prefix) const
{
    if (fraction == 0.5)
        return prefix + "midpoint";
    return prefix + (exact_fraction ? "edge point" : "edge");
}

void Picks::SelectAlongEdge::Flash(Color color)
{
    OverlayDrawing::OverlayEdge(p1, p2, Selection::GetMaterial(color),
                                {.thickness = OverlayDrawing::THICK_LINE});
}

void Picks::SelectAlongEdge::FlashSelection(InstancedSelection& inst)
{
    OverlayDrawing::OverlayEdge(inst.Edges(), p1, p2);
}

void Picks::SelectAlongEdge::FlashHiddenEdges()
{
    if (GetOptionShowEdges())
        OverlayDrawing::OverlayEdge(p1, p2, Selection::GetMaterial(BLACK));
    else
        OverlayDrawing::OverlayHiddenEdge(p1, p2);
}

int Picks::SelectAlongEdge::GetSnatchIcon(Quaternion& rotation) const
{
    rotation = LookAlong(p2 - p1);
    return fraction == 0.5 ? SnapCodes::SN_MIDPOINT : SnapCodes::SN_EDGE;
}

Geometries Picks::SelectAlongEdge::GetAbstractGeometries(bool)
{
    if (!fegeoms)
        if (const auto geometry = Selection::geometry())
            NewClosestFinder::CompleteEdgeFEGeoms(*geometry->WaitBVHAccess(), *this);
    return fegeoms;
}

// Faces that are edited here have no normals to tell by: what isn't drawn counts as smooth.
static bool IsSmoothOn(const FaceDefinition& face, const SymEdge& edge)
{
    return face.EdgeIsSmooth(edge) ||
           (Selection::geometry()->cgeometry && face.ContainsHiddenEdge(edge));
}

const Picks::SelectAlongEdge::Sides& Picks::SelectAlongEdge::GetSides()
{
    if (sides)
        return *sides;
    sides.emplace();
    const Geometries at_edge = GetAbstractGeometries(false);
    if (!at_edge)
        return *sides;
    for (const auto& geometry : *at_edge)
        sides->is_part_of_curve |= geometry->Definition().EdgeIsPartOfCurve(AsEdge());
    if (at_edge->size() != 2)
        return *sides;
    const FaceDefinition *one = at_edge->at(0)->Definition().IfFace(),
                         *other = at_edge->at(1)->Definition().IfFace();
    if (one && other)
        sides = {one, other, IsSmoothOn(*one, AsEdge()) || IsSmoothOn(*other, AsEdge()),
                 sides->is_part_of_curve};
    return *sides;
}

std::vector<std::shared_ptr<Picks::SelectAlongEdge>>
Picks::SelectAlongEdge::FindEdges(const Geometry::ReadAccess&)
{
    return {std::static_pointer_cast<SelectAlongEdge>(shared_from_this())};
}

bool Picks::SelectAlongEdge::SameAs(const Select& other) const
{
    auto edge = other.IfEdge();
    auto near = [](const Vector3d& a, const Vector3d& b) {
        return Vector3d::Distance2(a, b) < EPSILON2;
    };
    return edge && ((near(p1, edge->p1) && near(p2, edge->p2)) ||
                    (near(p1, edge->p2) && near(p2, edge->p1)));
}

bool Picks::SelectAlongEdge::ContainsPoint(const Vector3d& point) const
{
    return point.IsBetweenPoints(p1, p2, EPSILON);
}

void Picks::SelectAlongEdge::PushUpdate(std::vector<int>&, std::vector<Vector3d>& v) const
{
    v.push_back(p1);
    v.push_back(p2);
}

// ── Faces ──

Subspace Picks::SelectOnFace::GetSubspace() const
{
    return face_center ? SinglePoint(position).Shared() : plane.Shared();
}

void Picks::SelectOnFace::Adjust(const Vector3d& target)
{
    if (!face_center)
        position = plane.ProjectPointInside(target);
}

std::string Picks::SelectOnFace::_GetText(const std::string& prefix) const
{
    return prefix + (face_center ? "face center" : "face");
}

void Picks::SelectOnFace::Flash(Color color)
{
    const auto geometry = Selection::geometry();
    if (!face || !geometry)
        return;
    if (auto access = ReadNow(geometry))
        FlashOrthogonalFace(*face, color);
}

// Silhouettes are for solid things: that of a face would lie over all of it, and over the hand.
void Picks::SelectOnFace::FlashOrthogonalFace(const FaceDefinition& face, Color color,
                                              const Matrix4x4d& place)
{
    OverlayDrawing::OverlayFace(face, Selection::GetTintMaterial(color), {.transform = place});
    face.ForEachLoop([&](const FaceDefinition::Loop& loop) {
        OverlayDrawing::OverlayLoop(loop.Vertices(), Selection::GetMaterial(color),
                                    {.thickness = OverlayDrawing::THICK_LINE, .transform = place});
    });
}

void Picks::SelectOnFace::FlashSelection(InstancedSelection& inst)
{
    if (face)
        OverlayDrawing::OverlayFace(inst.Faces(), *face);
}

int Picks::SelectOnFace::GetSnatchIcon(Quaternion& rotation) const
{
    rotation = LookAlong(plane.normal);
    return face_center ? SnapCodes::SN_FACE_CENTER : SnapCodes::SN_FACE;
}

Geometries Picks::SelectOnFace::GetAbstractGeometries(bool)
{
    return fgeom ? std::make_shared<AbstractGeometryList>(AbstractGeometryList{fgeom}) : nullptr;
}

std::vector<Vector3d> Picks::SelectOnFace::EnumVertices() const
{
    return face ? face->EnumVertices() : std::vector<Vector3d>();
}

std::vector<SymEdge> Picks::SelectOnFace::EnumEdges() const
{
    return face ? face->EnumEdges() : std::vector<SymEdge>();
}

bool Picks::SelectOnFace::SameAs(const Select& other) const
{
    auto on_face = other.IfFace();
    return on_face && face && face == on_face->face;
}

bool Picks::SelectOnFace::ContainsPoint(const Vector3d& point) const
{
    if (!face || !plane.Contains(point))
        return false;
    const auto geometry = Selection::geometry();
    if (!geometry)
        return face->PointInsideFace(point);
    auto access = ReadNow(geometry);
    return access && face->PointInsideFace(point);
}

void Picks::SelectOnFace::PushUpdate(std::vector<int>& id_list, std::vector<Vector3d>&) const
{
    if (face && face->entity_id != 0)
        id_list.push_back(face->entity_id);
}

// ── Groups ──

Picks::SelectGroup::SelectGroup(const Geometry::ReadAccess& access, Pick item,
                                std::shared_ptr<GroupGeometry> group,
                                std::shared_ptr<GroupGeometry> top)
    : item_select(std::move(item)), ggeom(std::move(group)), topggeom(std::move(top)),
      matrix(ggeom->matrix()), inverse(ggeom->inverse_original())
{
    if (!item_select)
        local_center = GetLocalCenterPoint(access, *ggeom);
    if (!topggeom)
        return;
    const ComponentDefinition& cdef = *topggeom->gdef->cdef;
    kind = cdef.Kind();
    is_image = cdef.is_image;
    is_component = cdef.is_component_instance;
    locked = topggeom->gdef->locked;
}

Vector3d Picks::SelectGroup::GetLocalCenterPoint(const Geometry::ReadAccess& access,
                                                 const GroupGeometry& ggeom)
{
    Vector3d center;
    Guarded([&] { center = Vector3d(access.ComputeBounds(*ggeom.gdef->cdef).center); });
    return center;
}

NotAlignedBounds Picks::SelectGroup::GetNABounds(const Geometry::ReadAccess& access,
                                                 const GroupGeometry& topggeom, double expand)
{
    return {access.ComputeBounds(*topggeom.gdef->cdef), topggeom.GetRotatedGDefMatrix(), expand};
}

std::optional<NotAlignedBounds> Picks::SelectGroup::TryGetNABounds(double expand) const
{
    const auto geometry = Selection::geometry();
    if (!topggeom || !geometry)
        return std::nullopt;
    auto access = ReadNow(geometry);
    if (!access)
        return std::nullopt;
    if (Selection::GetModel()->frameAroundGroups)
        if (auto frame = StaticGroupFrames::TryGetNABounds(*access, *topggeom, float(expand)))
            return frame;
    return GetNABounds(*access, *topggeom, expand);
}

std::optional<NotAlignedBounds> Picks::SelectGroup::TryGetNABounds() const
{
    auto box = TryGetNABounds(GetTightFittingExpand());
    if (!box)
        return std::nullopt;
    Vector3* const half_axes[] = {&box->dx, &box->dy, &box->dz};
    float longest2 = 0;
    for (const Vector3* axis : half_axes)
        longest2 = std::max(longest2, glm::dot(*axis, *axis));
    const float least2 = 2.5e-5f * longest2; // 0.005 of the longest
    std::optional<std::array<Vector3, 3>> basis;
    for (int i = 0; i < 3; ++i) {
        const float own2 = glm::dot(*half_axes[i], *half_axes[i]);
        if (own2 >= least2)
            continue;
        if (!basis)
            basis = box->ComputeOrthonormalBasis();
        *half_axes[i] += (*basis)[size_t(i)] * (std::sqrt(least2) - std::sqrt(own2));
    }
    return box;
}

Ref<Material> Picks::SelectGroup::GetMaterialForGroupSelection(Color color)
{
    color.a = 0.45f;
    return Selection::GetMaterial(color);
}

Vector3d Picks::SelectGroup::GetPoint() const
{
    if (pickpoint)
        return *pickpoint;
    return matrix.MultiplyPoint(item_select ? item_select->GetPoint() : local_center);
}

Subspace Picks::SelectGroup::GetSubspace() const
{
    return item_select ? item_select->GetSubspace()->Transform(matrix) : WholeSpace::singleton();
}

void Picks::SelectGroup::Adjust(const Vector3d& target)
{
    if (!item_select)
        return;
    item_select->Adjust(inverse.MultiplyPoint(target));
    pickpoint.reset();
}

std::string Picks::SelectGroup::_GetText(const std::string& prefix) const
{
    return prefix + (topggeom ? kind : "outside group");
}

bool Picks::SelectGroup::IsSubgroup(bool realgroup) const
{
    return topggeom && !(realgroup && is_image);
}

std::optional<std::string> Picks::SelectGroup::LockedHint() const
{
    if (!IsLocked())
        return std::nullopt;
    return is_component ? "locked component" : "locked group";
}

void Picks::SelectGroup::Flash(Color color)
{
    const auto box = TryGetNABounds();
    if (!box) {
        if (!topggeom && item_select)
            item_select->Flash(color);
        return;
    }
    if (IsLocked())
        color = Selection::LOCKED_GROUP_COLOR;
    auto with_alpha = [&](float alpha) { return Color{color.r, color.g, color.b, alpha}; };
    OverlayDrawing::OverlayBoxEdges(*box, Selection::GetMaterial(color));
    OverlayDrawing::OverlayBox(*box, Selection::GetMaterial(with_alpha(0.3f)), {.edges = false});
    OverlayDrawing::OverlayBox(*box, Selection::GetGroupFlashMaterial(with_alpha(0.2f)),
                               {.edges = false, .single_sided = true});
}

void Picks::SelectGroup::FlashPossiblyInsideSubgroup(Color color)
{
    if (!item_select)
        return;
    if (auto on_face = item_select->IfFace()) {
        const auto geometry = Selection::geometry();
        if (!on_face->face || !geometry)
            return;
        if (auto access = ReadNow(geometry))
            SelectOnFace::FlashOrthogonalFace(*on_face->face, color, matrix);
    } else if (auto edge = item_select->IfEdge()) {
        OverlayDrawing::OverlayEdge(matrix.MultiplyPoint(edge->p1), matrix.MultiplyPoint(edge->p2),
                                    Selection::GetMaterial(color),
                                    {.thickness = OverlayDrawing::THICK_LINE});
    }
}

void Picks::SelectGroup::FlashSelection(InstancedSelection& inst)
{
    if (!inst.oi_grpfaces)
        inst.oi_grpfaces = OverlayDrawing::ManyFaces(GetMaterialForGroupSelection(inst.color));
    if (const auto box = TryGetNABounds())
        OverlayDrawing::OverlayBox(*inst.oi_grpfaces, *box);
}

int Picks::SelectGroup::GetSnatchIcon(Quaternion& rotation) const
{
    if (!item_select)
        return SnapCodes::_SN_IN_GROUP;
    const int code = item_select->GetSnatchIcon(rotation);
    if (auto edge = item_select->IfEdge())
        rotation = LookAlong(matrix.MultiplyPoint(edge->p2) - matrix.MultiplyPoint(edge->p1));
    else if (auto on_face = item_select->IfFace())
        if (const Subspace there = on_face->plane.Transform(matrix); auto plane = there->IfPlane())
            rotation = LookAlong(plane->normal);
    return code | SnapCodes::_SN_IN_GROUP;
}

Geometries Picks::SelectGroup::GetAbstractGeometries(bool other_groups_ok)
{
    return other_groups_ok && item_select ? item_select->GetAbstractGeometries(true) : nullptr;
}

bool Picks::SelectGroup::SameAs(const Select& other) const
{
    auto group = other.IfGroup();
    return group && group->IsSubgroup(false) && group->topggeom == topggeom;
}

void Picks::SelectGroup::PushUpdate(std::vector<int>& id_list, std::vector<Vector3d>&) const
{
    if (topggeom && topggeom->gdef->group_id != 0)
        id_list.push_back(topggeom->gdef->group_id);
}

// ── Named points and lines ──

int Picks::SelectSubspace::GetSnatchIcon(Quaternion&) const
{
    return SnapCodes::SN_INTERSECT;
}

bool Picks::SelectSubspace::SameAs(const Select& other) const
{
    auto named = dynamic_cast<const SelectSubspace*>(&other);
    return named && Vector3d::Distance2(position, named->position) < EPSILON2 &&
           subspace->SameAs(*named->subspace);
}
