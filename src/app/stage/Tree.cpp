// tree: the objects, as a peer or a test sees them.

#include "app/stage/Command.h"
#include "app/stage/ComponentFacts.h"
#include "engine/platform/Files.h"
#include "engine/scene/Life.h"
#include "engine/scene/Template.h"

using namespace engine;

namespace {

void Write(JsonWriter& out, Vector3 v)
{
    out.Begin('[');
    for (int i = 0; i < 3; i++)
        if (std::isfinite(v[i]))
            out.Number(v[i]);
        else
            out.Null();
    out.End(']');
}

void WriteComponent(JsonWriter& out, Component& component)
{
    out.Begin('{');
    out.Key("type");
    out.Text(TypeOf(component).name);
    out.Key("enabled");
    out.Bool(component.Enabled());
    WriteFacts(out, component);
    out.End('}');
}

void BeginNode(JsonWriter& out, const SceneObject& object) // up to its children
{
    auto& place = *object.transform;
    out.Begin('{');
    out.Key("id");
    out.Whole(object.Id());
    out.Key("name");
    out.Text(object.name);
    out.Key("active");
    out.Bool(object.ActiveSelf());
    out.Key("shown");
    out.Bool(object.Active());
    out.Key("layer");
    out.Whole(int64_t(object.layer));
    out.Key("tag");
    out.Text(object.tag);
    out.Key("position");
    Write(out, place.Position());
    out.Key("rotation");
    Write(out, EulerDegrees(place.Rotation()));
    out.Key("scale");
    Write(out, place.WorldScale());
    WriteRectangle(out, place);
    out.Key("components");
    out.Begin('[');
    for (auto& component : object.GetAll<Component>())
        WriteComponent(out, *component);
    out.End(']');
    out.Key("children");
    out.Begin('[');
}

int WriteTree(JsonWriter& out, const SceneObject& root) // without recursion: trees may be deep
{
    struct Open {
        const SceneObject* object;
        int next = 0;
    };
    std::vector<Open> open{{&root}};
    BeginNode(out, root);
    int count = 1;
    while (!open.empty()) {
        auto& here = open.back();
        if (here.next < here.object->transform->ChildCount()) {
            const SceneObject& child = *here.object->transform->Child(here.next++)->object;
            BeginNode(out, child);
            open.push_back({&child});
            count++;
        } else {
            out.End(']');
            out.End('}');
            open.pop_back();
        }
    }
    return count;
}

std::vector<Ref<SceneObject>> AllRoots() // the lasting ones last
{
    std::vector<Ref<SceneObject>> roots;
    for (int i = 0; i < Scenes::Count(); i++)
        for (auto& root : Scenes::At(i).Roots())
            roots.push_back(root);
    for (auto& root : inner::LastingRoots())
        roots.push_back(root);
    return roots;
}

Ref<SceneObject> Find(std::string_view path) // active or not
{
    auto first = path.substr(0, path.find('/'));
    auto rest = path.substr(std::min(path.size(), first.size() + 1));
    for (auto& root : AllRoots())
        if (root->name == first)
            if (auto found = root->transform->Find(rest))
                return found->object;
    throw std::runtime_error("there is no object \"" + std::string(path) + "\"");
}

const bool TREE = AddCommand("tree", [](Arguments& arguments, JsonWriter& answer) {
    auto path = arguments.Text("root");
    auto file = arguments.Text("file");
    arguments.Finish();
    auto roots = path ? std::vector{Find(*path)} : AllRoots();

    JsonWriter own; // of the file
    JsonWriter& out = file ? own : answer;
    if (file)
        own.Begin('{');
    out.Key("tree");
    out.Begin('[');
    int count = 0;
    for (auto& root : roots)
        count += WriteTree(out, *root);
    out.End(']');
    if (!file)
        return;
    own.End('}');
    auto text = own.Take() + "\n";
    SaveFile(*file, {reinterpret_cast<const uint8_t*>(text.data()), text.size()});
    answer.Key("objects");
    answer.Whole(int64_t(count));
});

} // namespace
