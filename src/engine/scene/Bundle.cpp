// Scenes that arrive as data: one JSON object, checked as a whole before anything is made of it.
//
//     {"format":"quorvane scene","scene":"Garden",
//      "meshes":[{"vertices":[x,y,z,…],"normals":[x,y,z,…],"uv":[u,v,…],"triangles":[0,1,2,…]}],
//      "objects":[{"name":"Wall","parent":-1,"position":[0,1,0],"rotation":[0,90,0],"scale":[1,1,1],
//                  "layer":0,"mesh":0,"color":[1,1,1,1],"collider":"mesh"},
//                 {"name":"Sun","rotation":[50,30,0],"light":[1,1,0.9]}]}
//
// Normals and uv may be missing. `parent` and `mesh` count from 0, -1 is none; parents stand before
// their children. Colliders: "", "box", "mesh". A light is its colour, and shines along +Z.

#include "engine/scene/Bundle.h"

#include "engine/gpu/Camera.h"
#include "engine/gpu/Mesh.h"
#include "engine/physics/Physics.h"
#include "engine/platform/Json.h"
#include "engine/scene/Life.h"
#include "engine/scene/Template.h"

namespace engine {

namespace {

constexpr const char* FORMAT = "quorvane scene";

// The arrays are flat: three floats to a vertex or normal, two to a uv pair. The vertex count is
// therefore vertices.size() / 3, and the other arrays are measured against it.
struct BundleMesh {
    std::vector<float> vertices, normals, uv;
    std::vector<uint32_t> triangles;
};
BOOST_DESCRIBE_STRUCT(BundleMesh, (), (vertices, normals, uv, triangles))
struct BundleObject {
    std::string name;
    int parent = -1;
    Vector3 position{0}, rotation{0}, scale{1};
    int layer = 0, mesh = -1;
    Vector4 color{1};
    std::string collider;
    // Optional, so that a black light, [0,0,0], still differs from no light at all.
    std::optional<Vector3> light;
};
BOOST_DESCRIBE_STRUCT(BundleObject, (),
                      (name, parent, position, rotation, scale, layer, mesh, color, collider,
                       light))
struct Bundle {
    std::string format, scene;
    std::vector<BundleMesh> meshes;
    std::vector<BundleObject> objects;
};
BOOST_DESCRIBE_STRUCT(Bundle, (), (format, scene, meshes, objects))

void Check(bool holds, const char* what)
{
    if (!holds)
        throw BadRecord(what);
}
void Check(const BundleMesh& mesh)
{
    // The division rounds down, so a leftover shows when multiplying back: 10 floats give a count
    // of 3, and 3 * 3 is not 10.
    size_t count = mesh.vertices.size() / 3;
    Check(mesh.vertices.size() == count * 3, "a mesh has half a vertex");
    Check(mesh.normals.empty() || mesh.normals.size() == count * 3, "a mesh has other normals");
    Check(mesh.uv.empty() || mesh.uv.size() == count * 2, "a mesh has other texture coordinates");
    Check(mesh.triangles.size() % 3 == 0, "a mesh has half a triangle");
    // Indices are unsigned, so the upper bound is enough: with 4 vertices 0 to 3 pass and 4 is
    // refused. MakeMesh hands them on without looking again.
    for (uint32_t index : mesh.triangles)
        Check(index < count, "a triangle has a corner that isn't there");
}
void Check(const Bundle& bundle)
{
    Check(!bundle.scene.empty(), "the scene has no name");
    for (auto& mesh : bundle.meshes)
        Check(mesh);
    for (size_t i = 0; i < bundle.objects.size(); i++) {
        auto& object = bundle.objects[i];
        // Build looks the parent up among the objects made so far, so it must have a smaller
        // index. This also rules out cycles: object 0 can only have -1, object 2 can have -1, 0 or
        // 1.
        Check(object.parent >= -1 && object.parent < int(i), "an object stands before its parent");
        // The size is cast to int to keep the comparison signed. Against an unsigned size, -1
        // would turn into a huge number and objects without a mesh would be refused.
        Check(object.mesh >= -1 && object.mesh < int(bundle.meshes.size()),
              "an object has no such mesh");
        Check(object.layer >= 0 && object.layer < 32, "an object has no such layer");
        // A mesh collider takes the object's own mesh, so it needs one, or Build would index with
        // -1. A box can do without.
        Check(object.collider.empty() || object.collider == "box" ||
                  (object.collider == "mesh" && object.mesh >= 0),
              "an object has no such collider");
    }
}

class BundleContents : public Component { // what the scene's objects share goes with the scene
public:
    // Build puts the meshes and materials here, because ending an object tree ends only its
    // objects and components, not the assets that they refer to.
    std::vector<Owned<Object>> things;
};
BOOST_DESCRIBE_STRUCT(BundleContents, (Component), ())
ENGINE_COMPONENT(BundleContents)

Ref<Mesh> MakeMesh(const BundleMesh& from)
{
    auto mesh = Mesh::Create();
    // Written as i + 2 < size, since size - 2 would wrap around for an empty array. Six floats
    // give two turns, at 0 and 3.
    for (size_t i = 0; i + 2 < from.vertices.size(); i += 3)
        mesh->vertices.emplace_back(from.vertices[i], from.vertices[i + 1], from.vertices[i + 2]);
    for (size_t i = 0; i + 2 < from.normals.size(); i += 3)
        mesh->normals.emplace_back(from.normals[i], from.normals[i + 1], from.normals[i + 2]);
    for (size_t i = 0; i + 1 < from.uv.size(); i += 2)
        mesh->uv.emplace_back(from.uv[i], from.uv[i + 1], 0, 0);
    mesh->sub_meshes = {{Topology::Triangles, from.triangles}};
    mesh->ComputeBounds();
    // Only for bundles without normals, and after vertices and triangles are filled in, as the
    // normals are worked out from them.
    if (mesh->normals.empty())
        mesh->ComputeNormals();
    mesh->Changed();
    return mesh;
}

void Build(const Bundle& bundle)
{
    auto contents = SceneObject::Create("Contents")->Add<BundleContents>();
    std::vector<Ref<Mesh>> meshes;
    for (auto& mesh : bundle.meshes) {
        meshes.push_back(MakeMesh(mesh));
        contents->things.emplace_back(meshes.back());
    }
    // Grows in step with bundle.objects, so that an object's index in the bundle is its index here
    // too. A child with parent 0 finds made[0], which Check has made sure of.
    std::vector<Ref<SceneObject>> made;
    for (auto& from : bundle.objects) {
        auto object = SceneObject::Create(from.name,
                                          from.parent < 0 ? nullptr : made[from.parent]->transform);
        made.push_back(object);
        object->layer = from.layer;
        object->transform->SetLocalPosition(from.position);
        object->transform->SetLocalRotation(Euler(from.rotation));
        object->transform->SetLocalScale(from.scale);
        if (from.mesh >= 0) {
            // Objects with the same mesh number share one mesh, but each gets a material of its
            // own, so that two objects with mesh 0 can differ in colour.
            object->Add<MeshHolder>()->mesh = meshes[from.mesh];
            auto material = Material::Create(Resource<Shader>("Lit"));
            contents->things.emplace_back(material);
            material->Set("_Color", Color{from.color.r, from.color.g, from.color.b, from.color.a});
            object->Add<MeshRenderer>()->materials = {material};
        }
        if (from.light)
            object->Add<Light>()->color = {from.light->r, from.light->g, from.light->b, 1};
        if (from.collider == "mesh")
            object->Add<MeshCollider>()->mesh = meshes[from.mesh];
        else if (from.collider == "box") {
            auto box = object->Add<BoxCollider>();
            if (from.mesh >= 0) {
                // The box is fitted to the mesh. Extents reach from the centre to a face, hence
                // the doubling: extents of 0.5, 1, 2 give a size of 1, 2, 4. Without a mesh the
                // collider keeps the size it was made with.
                box->center = meshes[from.mesh]->bounds.center;
                box->size = meshes[from.mesh]->bounds.extents * 2.0f;
            }
        }
    }
}

} // namespace

void ForgetBundle(const std::string& scene_name)
{
    // The builder's lambda shares ownership of the parsed bundle, so the vertex arrays stay in
    // memory for as long as that builder is kept.
    inner::ForgetSceneBuilder(scene_name);
}

bool Scenes::ReadBundle(std::span<const uint8_t> bytes, std::string& scene_name)
{
    inner::RequireMainThread("Scenes::ReadBundle");
    // The test for emptiness has to come first, as bytes[0] needs a byte. Leading white space
    // counts as foreign, too.
    if (bytes.empty() || bytes[0] != '{') // other engines' bundles are binary
        return false;
    // Shared, because the builder below outlives this call and may be copied along with its
    // lambda.
    auto bundle = std::make_shared<Bundle>();
    try {
        FromJson({reinterpret_cast<const char*>(bytes.data()), bytes.size()}, *bundle);
        // Stands before Check, so that JSON of another kind is turned away without a warning about
        // its contents.
        if (bundle->format != FORMAT)
            return false;
        // Throws before the builder is registered, so a broken bundle leaves whatever was
        // registered under that name as it was.
        Check(*bundle);
        inner::ReplaceSceneBuilder(bundle->scene, [bundle](Scene&) { Build(*bundle); });
    } catch (const std::exception& error) {
        Log::Warning(std::string("A scene bundle is refused: ") + error.what());
        return false;
    }
    // Written only on success: after a false return the caller's string is unchanged.
    scene_name = bundle->scene;
    return true;
}

} // namespace engine
