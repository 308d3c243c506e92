#include "geometry/DrawnPlaces.h"

#include "geometry/EdgeDefinition.h"
#include "geometry/FaceDefinition.h"
#include "geometry/TextDefinition.h"

using Fedef = std::shared_ptr<FaceEdgeDefinition>;
using Text = std::shared_ptr<TextDefinition>;

namespace {

// ── What both kinds of members can do ──

void Place(FaceDefinition& face, const FaceDefinition& as)
{
    face.loop = as.loop;
    face.holes = as.holes;
    face.plane = as.plane;
    face.ortho_x = as.ortho_x;
    face.ortho_y = as.ortho_y;
    face.uv1 = as.uv1;
    face.uv2 = as.uv2;
    face.custom_mesh =
        as.custom_mesh ? std::make_unique<FaceDefinition::CustomMesh>(*as.custom_mesh) : nullptr;
    face.shape = IdentityToken::New();
}

void Place(FaceEdgeDefinition& fedef, const FaceEdgeDefinition& as)
{
    if (as.IfFace())
        return Place(static_cast<FaceDefinition&>(fedef), *as.IfFace());
    auto& edge = static_cast<EdgeDefinition&>(fedef);
    edge.v1 = as.IfEdge()->v1;
    edge.v2 = as.IfEdge()->v2;
}

void Place(TextDefinition& tdef, const TextDefinition& as)
{
    tdef.v1 = as.v1;
    tdef.v2 = as.v2;
}

Fedef Copy(const FaceEdgeDefinition& fedef)
{
    if (auto edge = fedef.IfEdge()) {
        const bool in_curve = edge->EdgeIsPartOfCurve(edge->AsEdge());
        const uint8_t color = edge->GetEdgeMaterialIndex();
        if (in_curve || color != 0)
            return std::make_shared<EdgeExtraDefinition>(edge->entity_id, edge->v1, edge->v2,
                                                         in_curve, color);
        return std::make_shared<EdgeDefinition>(edge->entity_id, edge->v1, edge->v2);
    }
    const FaceDefinition& face = *fedef.IfFace();
    auto copy = std::make_shared<FaceDefinition>(face.entity_id, face.loop, face.holes, face.plane,
                                                 face.mat1, face.mat2);
    copy->hs_face_zshift = face.hs_face_zshift;
    Place(*copy, face);
    return copy;
}

Text Copy(const TextDefinition& tdef)
{
    return std::make_shared<TextDefinition>(tdef);
}

void Transform(FaceEdgeDefinition& fedef, const Matrix4x4d& way, const Matrix4x4d& way_back)
{
    fedef.TransformFaceEdge(way, way_back, way.NegativeDet());
}

void Transform(TextDefinition& tdef, const Matrix4x4d& way, const Matrix4x4d&)
{
    tdef.TransformText(way);
}

} // namespace

DrawnPlaces::Tables& DrawnPlaces::ToChange()
{
    if (!tables)
        tables = std::make_unique<Tables>();
    return *tables;
}

const DrawnPlaces::Tables& DrawnPlaces::Known() const
{
    static const Tables none;
    return tables ? *tables : none;
}

// ── Moving ──

template <class Member>
const DrawnPlaces::Drawn<Member>* DrawnPlaces::Find(const Table<Member>& table,
                                                    const Member& member)
{
    auto found = table.find(&member);
    return found == table.end() || found->second.member.expired() ? nullptr : &found->second;
}

template <class Member>
void DrawnPlaces::MoveMember(Table<Member>& table, const std::shared_ptr<Member>& member,
                             const NativeFrame& from, const NativeFrame& to)
{
    if (from == to)
        return;
    const Drawn<Member>* drawn = Find(table, *member);
    if (!drawn)
        drawn = &(table[member.get()] = {member, Copy(*member), from});
    else
        Place(*member, *drawn->as_drawn);
    if (drawn->frame == to)
        table.erase(member.get()); // back where it was
    else
        Transform(*member, drawn->frame.To(to), to.To(drawn->frame));
}

template <class Member>
std::shared_ptr<Member> DrawnPlaces::MemberIn(const Table<Member>& table,
                                              const std::shared_ptr<Member>& member,
                                              const NativeFrame& from, const NativeFrame& to)
{
    if (from == to)
        return member;
    const Drawn<Member>* drawn = Find(table, *member);
    const NativeFrame& drawn_in = drawn ? drawn->frame : from;
    if (drawn_in == to)
        return drawn->as_drawn;
    auto copy = Copy(drawn ? *drawn->as_drawn : *member);
    Transform(*copy, drawn_in.To(to), to.To(drawn_in));
    return copy;
}

void DrawnPlaces::Move(const Fedef& fedef, const NativeFrame& from, const NativeFrame& to)
{
    MoveMember(ToChange().fedefs, fedef, from, to);
}

void DrawnPlaces::Move(const Text& tdef, const NativeFrame& from, const NativeFrame& to)
{
    MoveMember(ToChange().texts, tdef, from, to);
}

Fedef DrawnPlaces::In(const Fedef& fedef, const NativeFrame& from, const NativeFrame& to) const
{
    return MemberIn(Known().fedefs, fedef, from, to);
}

Text DrawnPlaces::In(const Text& tdef, const NativeFrame& from, const NativeFrame& to) const
{
    return MemberIn(Known().texts, tdef, from, to);
}

void DrawnPlaces::TakeOver(const DrawnPlaces& others, const FaceEdgeDefinition& original,
                           const Fedef& copy)
{
    if (auto drawn = Find(others.Known().fedefs, original))
        ToChange().fedefs[copy.get()] = {copy, Copy(*drawn->as_drawn), drawn->frame};
}

void DrawnPlaces::ForgetFreed()
{
    if (!tables)
        return;
    auto freed = [](auto& entry) { return entry.second.member.expired(); };
    std::erase_if(tables->fedefs, freed);
    std::erase_if(tables->texts, freed);
    if (tables->fedefs.empty() && tables->texts.empty())
        tables = nullptr;
}
