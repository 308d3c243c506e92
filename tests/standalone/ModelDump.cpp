#include "standalone/ModelDump.h"

#include <map>
#include <sstream>

#include "geometry/OwnFrame.h"
#include "geometry/SourceMaterial.h"
#include "standalone/LocalModel.h"

namespace {

class Dump {
public:
    Dump() { out << std::hexfloat; }
    std::string Text() const { return out.str(); }

    void Definition(const ComponentDefinition& cdef)
    {
        Line("definition", cdef.cdef_id.value_or(-1), cdef.cdef_name, "component",
             cdef.is_component_instance, "image", cdef.is_image, "flags", int(cdef.cdef_flags));
        const OwnFrame own(cdef);
        std::multimap<int, FaceEdgeRef> fedefs;
        for (auto& fedef : own.fedefs)
            fedefs.emplace(fedef->entity_id, fedef);
        for (auto& [id, fedef] : fedefs)
            if (auto face = fedef->IfFace())
                Face(*face);
            else
                Edge(*fedef->IfEdge());
        std::multimap<int, TextRef> texts;
        for (auto& tdef : own.texts)
            texts.emplace(tdef->entity_id, tdef);
        for (auto& [id, tdef] : texts)
            Line(" text", id, tdef->text, tdef->v1, tdef->v2, "style", int(tdef->style), "sound",
                 tdef->has_sound);
        std::map<int, Matrix4x4d> placements(own.placements.begin(), own.placements.end());
        for (auto& [id, matrix] : placements) {
            auto gdef = cdef.Subgroup(id);
            Line(" group", id, "of", gdef->cdef->cdef_id.value_or(-1), matrix, gdef->material,
                 "layer", gdef->group_layer, "locked", gdef->locked, "no shadows",
                 gdef->no_casts_shadows, gdef->no_receives_shadows, "animation",
                 gdef->animation.get(), "attributes", gdef->dyn_comp_attrs.get());
        }
    }
    void State(const LocalModel& model)
    {
        for (auto& material : model.State().cmaterials)
            Line("material", material.name,
                 material.qdef ? engine::ToJson(*material.qdef) : "undefined", "picture",
                 material.texture.get());
        auto strokes = model.State().cnotelines;
        std::sort(strokes.begin(), strokes.end(),
                  [](const QNoteLine& a, const QNoteLine& b) { return a.key < b.key; });
        for (auto& stroke : strokes) {
            Line("stroke", stroke.key, stroke.color, stroke.newlayer, stroke.scale);
            for (auto& point : stroke.pts)
                Line("  to", Vector3d(point));
        }
        Line("axes", model.axes);
    }

private:
    template <class... A>
    void Line(const A&... values)
    {
        ((Put(values), out << ' '), ...);
        out << '\n';
    }
    void Put(const auto& value) { out << value; }
    void Put(double number) { out << number + 0.0; } // 0 and -0 count as equal everywhere
    void Put(const Vector3d& v)
    {
        for (double number : {v.x, v.y, v.z})
            Number(number);
    }
    void Number(double number)
    {
        Put(number);
        out << ' ';
    }
    void Put(const Matrix4x4d& matrix)
    {
        for (int i = 0; i < 16; i++)
            Number(matrix(i, 0));
    }
    void Put(const std::shared_ptr<SourceMaterial>& material)
    {
        out << (material ? material->name : "no material");
    }
    void Put(const std::shared_ptr<const FaceUV>& uv)
    {
        if (!uv)
            out << "no texture";
        else
            for (auto& vector : *uv)
                Put(Vector3d(vector));
    }
    void Face(const FaceDefinition& face)
    {
        Line(" face", face.entity_id, face.plane.normal, face.plane.distance, face.mat1, face.mat2,
             face.uv1, face.uv2, "mesh", face.custom_mesh ? face.custom_mesh->triangles.size() : 0);
        face.ForEachLoop([&](const FaceDefinition::Loop& loop) {
            Line("  loop");
            for (int i = 0; i < loop.Length(); i++)
                Line("   ", loop[i], loop.EdgeFlags(i),
                     loop.HasCustomNormals() ? loop.PackedNormal(i) : 0);
        });
    }
    void Edge(const EdgeDefinition& edge)
    {
        Line(" edge", edge.entity_id, edge.v1, edge.v2, "color", int(edge.GetEdgeMaterialIndex()),
             "curve", edge.EdgeIsPartOfCurve(edge.AsEdge()));
    }

    std::ostringstream out;
};

} // namespace

std::string ModelDump(const LocalModel& model)
{
    std::map<int, CDefRef> definitions;
    for (auto& cdef : model.Definitions())
        definitions.emplace(*cdef->cdef_id, cdef);
    Dump dump;
    for (auto& [id, cdef] : definitions)
        dump.Definition(*cdef);
    dump.State(model);
    return dump.Text();
}
