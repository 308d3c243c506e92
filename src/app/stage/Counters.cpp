// counters: what happened since the last "counters", and what exists now.

#include "app/stage/Command.h"
#include "engine/frame/Frame.h"
#include "engine/gpu/Camera.h"
#include "engine/physics/Physics.h"
#include "engine/scene/Life.h"
#include "engine/xr/ScriptedDevice.h"

using namespace engine;

namespace {

int SinceLast(int now, int& last)
{
    return now - std::exchange(last, now);
}

void WriteLive(JsonWriter& answer)
{
    auto write = [&](const char* key, int count) {
        answer.Key(key);
        answer.Whole(int64_t(count));
    };
    answer.Key("live");
    answer.Begin('{');
    write("objects", LiveCount<SceneObject>());
    write("meshes", LiveCount<Mesh>());
    write("textures", LiveCount<Texture>());
    write("materials", LiveCount<Material>());
    write("buffers", LiveCount<GpuBuffer>());
    write("colliders", LiveCount<Collider>());
    answer.End('}');
}

void WritePulses(JsonWriter& answer)
{
    answer.Key("pulses");
    answer.Begin('[');
    if (auto* device = dynamic_cast<ScriptedDevice*>(&TheDevice()))
        for (auto& pulse : device->TakePulses()) {
            answer.Begin('{');
            answer.Key("hand");
            answer.Text(pulse.hand == 0 ? "left" : "right");
            answer.Key("time");
            answer.Number(pulse.time);
            answer.Key("strength");
            answer.Number(pulse.strength);
            answer.Key("seconds");
            answer.Number(pulse.seconds);
            answer.End('}');
        }
    answer.End(']');
}

const bool COUNTERS = AddCommand("counters", [](Arguments& arguments, JsonWriter& answer) {
    arguments.Finish();
    static int last_frame = 0, last_created = 0;
    auto drawn = TakeDrawCounters();
    answer.Key("frames");
    answer.Whole(int64_t(SinceLast(Frame::Number(), last_frame)));
    answer.Key("draws");
    answer.Whole(int64_t(drawn.draws));
    answer.Key("blend");
    answer.Whole(int64_t(TheDevice().CurrentBlend()));
    answer.Key("instances");
    answer.Begin('[');
    for (int count : drawn.instances)
        answer.Whole(int64_t(count));
    answer.End(']');
    answer.Key("triangles");
    answer.Whole(drawn.triangles);
    answer.Key("uploaded");
    answer.Whole(drawn.uploaded);
    answer.Key("read_back");
    answer.Whole(drawn.read_back);
    answer.Key("created");
    answer.Whole(int64_t(SinceLast(inner::Life::Created(), last_created)));
    WriteLive(answer);
    WritePulses(answer);
});

} // namespace
