/*
 * Switches between the model's two surroundings. UpdateTableau shows or hides the objects that
 * FindTableauChangers collects, stores the new value, and then lets UpdateLightProbes exchange the
 * probes and the sun's colour. The indoor light is captured once, before the first overwrite, and
 * both kinds of light are built from that copy. Listeners to Changed are told through a one-shot
 * event.
 */
#include "render/TableauChanger.h"

#include "core/Offered.h"
#include "engine/frame/Log.h"
#include "engine/gpu/Camera.h"
#include "render/CustomWarehouse.h"
#include "render/IModelRoot.h"
#include "render/ZozeRevezu.h"

using namespace engine;

ENGINE_COMPONENT(TableauChanger)

namespace {

constexpr float OUTDOOR_LIGHT_COLOR = 0.71f;
// The same for red, green and blue.
constexpr std::array<float, 9> OUTDOOR_SH_COEFFS{0.6149718f,     0.22106f,       -0.008996344f,
                                                 -0.0005199361f, -0.0005230813f, -0.01009413f,
                                                 0.00479675f,    0.005141179f,   0.0130944f};

struct State {
    TableauChanger::Tableau current = TableauChanger::None;
    Event<> changed;
    std::optional<Color> indoor_light_color; // captured at the first switch, like the next one
    std::vector<LightProbe> indoor_probes;
};
RunState<State> tableau;

} // namespace

TableauChanger::Tableau TableauChanger::currentTableau()
{
    return tableau->current;
}
Event<>& TableauChanger::Changed()
{
    return tableau->changed;
}

std::vector<Ref<TableauChanger>> TableauChanger::FindTableauChangers()
{
    std::vector<Ref<TableauChanger>> found;
    auto see = [&](const SceneObject& object) {
        for (auto& changer : object.GetAll<TableauChanger>())
            found.push_back(changer);
    };
    for (int i = 0; i < Scenes::Count(); i++)
        for (auto& root : Scenes::At(i).Roots()) {
            see(*root);
            for (auto& child : root->transform->Children())
                see(*child->object);
        }
    return found;
}

void TableauChanger::UpdateTableau(Tableau new_tableau)
{
    if (new_tableau == tableau->current)
        return;
    // tableauxSelection is a set of bits: 3 shows an object in both surroundings, 1 & Outside
    // gives 0 and hides it. An object with several of these components obeys the last one found.
    for (auto& changer : FindTableauChangers())
        if (changer)
            changer->object->SetActive((changer->tableauxSelection & new_tableau) != 0);
    // Stored before the event is handed over, so that a listener asking currentTableau gets the
    // new value.
    tableau->current = new_tableau;
    SceneLoader::OneShotEvent([] { tableau->changed(); });
    CustomWarehouse::ComputeVSMShadow();
    UpdateLightProbes(new_tableau != Warehouse);
}

void TableauChanger::UpdateLightProbes(bool outside)
{
    Ref<Light> sun = ZozeRevezu::GetMainLight();
    // This has to precede the writes below, or the outdoor light would be taken for the indoor
    // one.
    if (!tableau->indoor_light_color) {
        tableau->indoor_light_color = sun ? sun->color : Color{1, 1, 1, 1};
        tableau->indoor_probes = TheSurroundings().probes;
    }
    // Starting from the indoor copy keeps the number of probes; outside, only their values are
    // replaced. The index wraps after nine, so values 0, 9 and 18 all become 0.6149718.
    std::vector<LightProbe> probes = tableau->indoor_probes;
    if (outside)
        for (LightProbe& probe : probes)
            for (size_t i = 0; i < probe.values.size(); i++)
                probe.values[i] = OUTDOOR_SH_COEFFS[i % OUTDOOR_SH_COEFFS.size()];
    TheSurroundings().probes = std::move(probes);
    if (sun)
        sun->color = outside
                         ? Color{OUTDOOR_LIGHT_COLOR, OUTDOOR_LIGHT_COLOR, OUTDOOR_LIGHT_COLOR, 1}
                         : *tableau->indoor_light_color;
    if (auto root = Offered<IModelRoot>(); root && root->Renderer())
        root->Renderer()->LightProbesUpdated();
}
