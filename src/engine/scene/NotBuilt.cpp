// What of this folder isn't written yet.
#include "engine/NotBuilt.h"
#include "engine/scene/Template.h"

// Gives the scene API its bodies, so that code which calls it links, and answers many of the calls
// with a NotBuilt exception that carries a name. The Add functions return a bool instead of
// throwing: such a call may initialise a static, as Registry.h shows for AddResourceLoader, and an
// exception there would end the program before main. The class table does real work: ClassFor
// makes or finds the entry of a C++ type, and MutableClass opens it to RegisterClass. NB is a
// whole function body, so it follows a signature without a semicolon.
#define NB(name)                                                                                   \
    {                                                                                              \
        throw NotBuilt(name);                                                                      \
    }
namespace engine {
// A throw needs no return value, so one body serves all return types, references included. T0
// makes const methods of Transform, T1 void ones that aren't const; N is the name with its
// parameter types, and #N puts it into the message. T0(Vector3, PointToWorld(Vector3)) becomes a
// method that throws NotBuilt with "Transform::PointToWorld(Vector3)". The comma in SetParent's
// parameters doesn't split the macro argument, because it stands inside parentheses.
void Destroy(Ref<Object>, float) NB("Destroy") void DestroyNow(Ref<Object>)
    NB("DestroyNow") void Component::SetEnabled(bool)
        NB("Component::SetEnabled") bool Component::Running() const
    NB("Component::Running")
#define T0(R, N) R Transform::N const NB("Transform::" #N)
        T0(Vector3, LocalPosition()) T0(Quaternion, LocalRotation()) T0(Vector3, LocalScale()) T0(
            Vector3, Position()) T0(Quaternion, Rotation()) T0(Vector3, WorldScale()) T0(Vector3,
                                                                                         Right())
            T0(Vector3, Up()) T0(Vector3, Forward()) T0(const Matrix4x4&, LocalToWorld()) T0(
                const Matrix4x4&, WorldToLocal()) T0(Vector3, PointToWorld(Vector3))
                T0(Vector3, PointToLocal(Vector3)) T0(Vector3, VectorToWorld(Vector3)) T0(
                    Vector3, VectorToLocal(Vector3)) T0(Vector3, DirectionToWorld(Vector3))
                    T0(Vector3, DirectionToLocal(Vector3)) T0(Ref<Transform>, Parent()) T0(
                        int,
                        ChildCount()) T0(Ref<Transform>,
                                         Child(int)) T0(std::vector<Ref<Transform>>, Children())
                        T0(Ref<Transform>, Find(std::string_view)) T0(int, SiblingIndex()) T0(
                            bool, IsUnder(Ref<Transform>)) T0(uint64_t, WorldVersion())
#define T1(N) void Transform::N NB("Transform::" #N)
                            T1(SetLocalPosition(Vector3)) T1(SetLocalRotation(Quaternion))
                                T1(SetLocalScale(Vector3)) T1(SetPosition(Vector3)) T1(
                                    SetRotation(Quaternion)) T1(SetParent(Ref<Transform>, Keep))
                                    T1(SetSiblingIndex(int)) T1(Touch())
                                        Ref<SceneObject> SceneObject::Create(
                                            std::string, Ref<Transform>) NB("SceneObject::Create")
                                            Ref<SceneObject> SceneObject::Find(std::string_view)
                                                NB("SceneObject::Find") void SceneObject::SetActive(
                                                    bool) NB("SceneObject::SetActive")
                                                    SceneObject* SceneObject::ParentOrNull() const
    NB("SceneObject::Above") std::vector<Ref<SceneObject>> Scene::Roots() const
    NB("Scene::Roots") void Scenes::Load(std::string)
        NB("Scenes::Load") Scene& Scenes::LoadAdditive(std::string)
            NB("Scenes::LoadAdditive") Scene* Scenes::Find(std::string_view)
                NB("Scenes::Find") int Scenes::Count() NB("Scenes::Count") Scene& Scenes::At(int)
                    NB("Scenes::At") void Scenes::SetActive(Scene&)
                        NB("Scenes::SetActive") void Scenes::Merge(Scene&, Scene&)
                            NB("Scenes::Merge") void Scenes::Unload(Scene&)
                                NB("Scenes::Unload") void Scenes::MakeLasting(Ref<SceneObject>)
                                    NB("Scenes::MakeLasting") bool Scenes::ReadBundle(
                                        std::span<const uint8_t>, std::string&)
                                        NB("Scenes::ReadBundle") Ref<SceneObject> Instantiate(
                                            Ref<SceneObject>, Ref<Transform>)
                                            NB("Instantiate") const
    ResourceFolder& GetFolder(std::string_view) NB("GetFolder") const Type& TypeOf(const Object&)
        NB("TypeOf") void ForEachReference(Object&, const std::function<void(Ref<Object>)>&)
            NB("ForEachReference") bool AddResourceLoader(
                const std::type_info&, std::function<Ref<Object>(std::string_view)>)
{
    return false;
}
namespace inner {
// The first call for a type makes its entry and later calls return the same one, so pointers to it
// may be kept. The callbacks and the maker are written at each call, while name, base, copy and
// walk stay as RegisterClass left them.
const Class& ClassFor(const std::type_info& type, unsigned calls, Object* (*make)())
{
    // Built at the first call, so static initialisers in other files find it ready in whatever
    // order they run. A std::map doesn't move its entries when it grows.
    static std::map<std::type_index, Class> all;
    // try_emplace leaves an existing entry alone. A new one needs its type at once, since
    // std::type_index has no default constructor.
    auto& c = all.try_emplace(type, Class{{"", type, nullptr, false}}).first->second;
    c.calls = calls;
    c.make = make;
    return c;
}
Class& MutableClass(const Class& c)
{
    // Allowed because the entries in ClassFor's map aren't const themselves; a Class that was
    // declared const must not be changed through this.
    return const_cast<Class&>(c);
}
std::string PlainName(std::string_view n)
{
    return std::string(n);
}
// The name in the exception isn't always that of the function: Subtree reports SceneObject::Below,
// and AllObjects reports FindAll.
Component* AddComponent(SceneObject&, const Class&)
    NB("SceneObject::Add") std::vector<SceneObject*> Subtree(const SceneObject&, bool)
        NB("SceneObject::Below") std::vector<SceneObject*> AllObjects(bool)
            NB("FindAll") bool AddTemplate(std::string, std::function<void(SceneObject&)>)
{
    return true;
}
bool AddFolder(std::string, std::vector<std::string>)
{
    return true;
}
// Both forms of AddScene end here, with a builder that takes the scene.
bool AddSceneBuilder(std::string, std::function<void(Scene&)>)
{
    return true;
}
bool AddAfterTemplates(std::function<void()>)
{
    return true;
}
// Neither make nor fill is called, so no asset comes to life here. A described class is known all
// the same, because AddAsset calls RegisterClass first.
bool AddAssetBuilder(std::string, const std::type_info&, std::function<Object*()>,
                     std::function<void(Object&)>)
{
    return true;
}
Ref<Object> FindResource(std::string_view, const std::type_info&)
    NB("Resource") Ref<Component> InstantiateComponent(Ref<Component>, Ref<Transform>)
        NB("Instantiate")
} // namespace inner
} // namespace engine
