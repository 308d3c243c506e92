// Copies of the groups that a tool moves, shown in place of the originals.

#include "geometry/GeomBkgndThread.h"
#include "model/Model.h"
#include "tools/framework/ToolBase.h"
#include "tools/overlays/PolygonBuilder.h"

using namespace engine;

// Ends the mesh of that holder together with this object. What is instantiated from the object
// shares the mesh and doesn't end it, since this is no field of a template.
class EndsMesh : public Component {
public:
    Ref<MeshHolder> holder;
    void OnDestroyed() override
    {
        if (holder)
            Destroy(holder->mesh);
    }
};
BOOST_DESCRIBE_STRUCT(EndsMesh, (Component), ())
ENGINE_COMPONENT(EndsMesh)

namespace {

class Signal { // from the main thread to the geometry thread
public:
    void Set()
    {
        std::lock_guard hold(lock);
        there = true;
        changed.notify_all();
    }
    void Wait()
    {
        constexpr double FOREVER = 1e9;
        std::unique_lock hold(lock);
        Clock::Wait(changed, hold, FOREVER, [this] { return there; });
    }

private:
    std::mutex lock;
    std::condition_variable_any changed;
    bool there = false;
};

// Of the groups with all that lies inside them; none when there are more than the limit.
std::optional<AbstractGeometryList> Collect(std::vector<std::shared_ptr<GroupGeometry>> groups,
                                            int limit)
{
    AbstractGeometryList all;
    while (!groups.empty()) {
        const auto group = groups.back();
        groups.pop_back();
        if (!group)
            continue;
        const auto own = group->RenderedGeometries();
        all.insert(all.end(), own->begin(), own->end());
        if (limit >= 0 && all.size() > size_t(limit))
            return std::nullopt;
        groups.insert(groups.end(), group->children.begin(), group->children.end());
    }
    return all;
}

Ref<MeshHolder> PlaceBelow(Transform& parent, Ref<MeshHolder> mesh_template)
{
    auto made = Instantiate(mesh_template, &parent);
    made->transform->SetLocalPosition(Vector3(0));
    made->transform->SetLocalRotation(Quaternion(1, 0, 0, 0));
    made->transform->SetLocalScale(Vector3(1));
    made->object->Add<EndsMesh>()->holder = made;
    return made;
}

Ref<SceneObject> MakeCube(const Geometry::ReadAccess& access, const GroupGeometry& group,
                          Ref<MeshHolder> mesh_template)
{
    const Bounds bounds = access.ComputeBounds(*group.gdef->cdef);
    PolygonBuilder builder;
    builder.AddBox(NotAlignedBounds(bounds, group.matrix()), {});
    auto mesh = Mesh::Create("Shadow cube");
    builder.ApplyToMesh(*mesh);
    auto cube = ToolBase::model().NewGameObjStructure("Shadow cube");
    PlaceBelow(*cube->transform, mesh_template)->mesh = mesh;
    return cube;
}

} // namespace

void ToolBase::ExtractToNewMesh(AbstractGeometryList geometries, MeshHolder& copy,
                                std::function<void()> back_in_main_thread)
{
    auto renderer = copy.object->Get<Renderer>();
    auto& look = renderer->materials.at(0);
    look = SelectionAssets::GetToolTransferTempMaterial(GetMaterialColor(look));
    renderer->light_probes = false;
    model().geometry->bkgnd_thread->RExtractToNewMesh(std::move(geometries), &copy,
                                                      std::move(back_in_main_thread));
}

Ref<SceneObject>
ToolBase::TransferTemporarilyAllContent(const std::vector<std::shared_ptr<GroupGeometry>>& groups,
                                        Ref<MeshHolder> mesh_template, const Transfer& how)
{
    const auto geometry = model().geometry;
    if (!geometry)
        return {};
    auto access = geometry->WaitReadAccess();
    Ref<SceneObject> shadow;
    auto all = Collect(groups, how.total_size_limit);
    if (all) {
        auto copy = PlaceBelow(*model().transform, mesh_template);
        shadow = copy->object;
        shadow->name = "Shadow";
        const auto copied = std::make_shared<Signal>();
        ExtractToNewMesh(*all, *copy, [copied] { copied->Set(); });
        if (how.hide) // what is queued from here on waits until the copy shows
            geometry->bkgnd_thread->RWaitForSync([copied] { copied->Wait(); });
    } else if (how.force_hide) {
        all = Collect(groups, -1);
    }
    if (all && (how.hide || how.mark))
        _HideTemporarily(*geometry, *all,
                         (how.hide ? AbstractGeometry::HIDDEN : 0) |
                             (how.mark ? AbstractGeometry::MARKED : 0));
    if (!shadow && how.use_cube_if_too_complex)
        shadow = MakeCube(*access, *how.use_cube_if_too_complex, mesh_template);
    return shadow;
}
