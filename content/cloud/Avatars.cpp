// Other people: head, body, controllers and beam, and the sign with their name.

#include "content/cloud/Avatars.h"
#include "cloud/O_HeadSetAndController.h"
#include "cloud/VRModelChoice.h"
#include "content/OverlayIds.h"
#include "content/cloud/MicrophoneSigns.h"
#include "content/tools/framework/ToolSigns.h"
#include "content/vrui/Controllers.h"
#include "content/vrui/Parts.h"
#include "content/vrui/Solids.h"

using namespace engine;

namespace {

enum Part { COLORED = 0, GLASS = 20, SKIN = 21 }; // as the shader knows them

// ── Solids ──

// Between an ellipse (1) and a rectangle (near 0).
std::vector<Vector3> Ring(Vector3 middle, float half_width, float half_depth, float round)
{
    constexpr int CORNERS = 36;
    std::vector<Vector3> ring;
    for (int i = 0; i < CORNERS; ++i) {
        const float turn = glm::radians(360.0f * float(i) / CORNERS);
        auto bent = [round](float x) { return std::copysign(std::pow(std::abs(x), round), x); };
        ring.push_back(middle + Vector3(half_width * bent(std::cos(turn)), 0,
                                        half_depth * bent(std::sin(turn))));
    }
    return ring;
}

// A box with soft edges, or with `round` 1 an egg.
void AddPebble(Solids& solids, Vector3 middle, Vector3 half, float round)
{
    constexpr int STEPS = 16;
    std::vector<std::vector<Vector3>> sections;
    for (int i = 0; i <= STEPS; ++i) {
        const float turn = glm::radians(-90.0f + 180.0f * float(i) / STEPS);
        const float up = std::copysign(std::pow(std::abs(std::sin(turn)), round), std::sin(turn));
        const float wide = std::pow(std::max(std::cos(turn), 0.0f), round) + 1e-4f;
        sections.push_back(
            Ring(middle + Vector3(0, up * half.y, 0), half.x * wide, half.z * wide, round));
    }
    solids.AddSkin(sections);
}

struct Section { // of a body, metres below the eyes
    float down, half_width, half_depth;
};
Ref<Mesh> BodyMesh(const char* name, const std::vector<Section>& outline, float round)
{
    constexpr float BEHIND_EYES = 0.09f;
    Solids solids;
    solids.part = COLORED;
    std::vector<std::vector<Vector3>> sections;
    for (const Section& at : outline)
        sections.push_back(Ring({0, -at.down, -BEHIND_EYES}, at.half_width, at.half_depth, round));
    solids.AddSkin(sections);
    return solids.Finish(name);
}

Ref<MeshRenderer> AddSolid(Ref<Transform> below, const char* name, Ref<Mesh> mesh,
                           const char* material = "Avatars/Person")
{
    auto part = SceneObject::Create(name, below);
    part->Add<MeshHolder>()->mesh = mesh;
    auto renderer = part->Add<MeshRenderer>();
    renderer->materials = {Resource<Material>(material)};
    return renderer;
}

void AddShape(Ref<Transform> below, int id, const char* description, Ref<Mesh> mesh, float twist)
{
    auto shape = AddSolid(below, description, mesh)->object->Add<VRModelChoice>();
    shape->description = description;
    shape->modelId = id;
    shape->twistFactor = twist;
    shape->object->SetActive(id == 0);
}

// ── Ghosts ──

Ref<O_HeadSetAndController> BeginGhost(SceneObject& root, int overlay_id)
{
    auto ghost = root.Add<O_HeadSetAndController>();
    ghost->overlay_id = overlay_id;
    return ghost;
}

void BuildHeadset(SceneObject& root, int overlay_id)
{
    auto ghost = BeginGhost(root, overlay_id);
    ghost->brighterColorRenderer = AddHead(root.transform)->Get<MeshRenderer>();
    auto around = SceneObject::Create("Around", root.transform)->Add<SphereCollider>();
    around->radius = 0.14f;
    around->trigger = true;
    around->transform->SetLocalPosition({0, 0, -0.06f});
    ghost->fadeOutCollider = around;

    auto body = SceneObject::Create("Body", root.transform);
    ghost->bodyAttach = body->transform;
    AddBodyShapes(body->transform);
    ghost->vlineRenderer = AddSolid(body->transform, "Line", nullptr, "Avatars/Locator Line");
    ghost->vlineRenderer->SetEnabled(false);

    auto sign = AddSolid(root.transform, "Name", Resource<Mesh>("Quad"), "Avatars/Locator Line");
    constexpr float WIDTH = 0.5f;
    sign->transform->SetLocalPosition({0, 0.17f, -0.06f});
    sign->transform->SetLocalScale({WIDTH, WIDTH / 4, 1});
    ghost->headSetUserName = sign->object->Add<HeadSetUserName>();
    ghost->headSetUserName->dialogPrefab = Resource<Dialog>("Avatars/Name");
    ghost->headSetUserName->unlitUserNameShader = Resource<Shader>("UserName");
    sign->object->SetActive(false); // until there is a name
}

void BuildController(SceneObject& root, int overlay_id, float side)
{
    auto ghost = BeginGhost(root, overlay_id);
    auto shown = Resource<SceneObject>("PelmoraUI/Controller Model Right");
    ghost->brighterColorRenderer =
        AddSolid(root.transform, "Controller", shown->Get<MeshHolder>()->mesh);
    ghost->brighterColorRenderer->transform->SetLocalScale({side, 1, 1});
}

} // namespace

void AddBodyShapes(Ref<Transform> below)
{
    constexpr float TIP = 0.001f;
    AddShape(below, 0, "Jacket",
             BodyMesh("Jacket",
                      {{0.10f, TIP, TIP},
                       {0.11f, 0.045f, 0.045f},
                       {0.165f, 0.05f, 0.05f},
                       {0.19f, 0.10f, 0.07f},
                       {0.215f, 0.175f, 0.09f},
                       {0.25f, 0.215f, 0.105f},
                       {0.31f, 0.222f, 0.115f},
                       {0.42f, 0.19f, 0.118f},
                       {0.56f, 0.155f, 0.105f},
                       {0.68f, 0.165f, 0.11f},
                       {0.735f, 0.15f, 0.10f},
                       {0.75f, TIP, TIP}},
                      0.85f),
             1);
    AddShape(below, 1, "Cape",
             BodyMesh("Cape",
                      {{0.10f, TIP, TIP},
                       {0.11f, 0.04f, 0.04f},
                       {0.17f, 0.045f, 0.045f},
                       {0.20f, 0.09f, 0.07f},
                       {0.24f, 0.135f, 0.09f},
                       {0.34f, 0.165f, 0.12f},
                       {0.55f, 0.215f, 0.17f},
                       {0.80f, 0.285f, 0.23f},
                       {0.98f, 0.33f, 0.27f},
                       {0.985f, TIP, TIP}},
                      1),
             1.3f);
    AddShape(below, 2, "Robot",
             BodyMesh("Robot",
                      {{0.10f, TIP, TIP},
                       {0.11f, 0.03f, 0.03f},
                       {0.19f, 0.03f, 0.03f},
                       {0.195f, 0.19f, 0.09f},
                       {0.21f, 0.205f, 0.105f},
                       {0.50f, 0.205f, 0.105f},
                       {0.515f, 0.19f, 0.09f},
                       {0.52f, 0.06f, 0.06f},
                       {0.57f, 0.06f, 0.06f},
                       {0.575f, 0.13f, 0.09f},
                       {0.66f, 0.13f, 0.09f},
                       {0.665f, TIP, TIP}},
                      0.35f),
             0.5f);
}

Ref<SceneObject> AddHead(Ref<Transform> below)
{
    Solids solids;
    solids.part = SKIN;
    AddPebble(solids, {0, -0.005f, -0.095f}, {0.078f, 0.118f, 0.098f}, 1);
    solids.part = COLORED; // what looks ahead, and its strap
    AddPebble(solids, {0, 0, 0.005f}, {0.098f, 0.058f, 0.05f}, 0.4f);
    AddPebble(solids, {0, 0.012f, -0.095f}, {0.083f, 0.022f, 0.104f}, 0.8f);
    solids.part = GLASS;
    AddPebble(solids, {0, 0, 0.045f}, {0.082f, 0.042f, 0.016f}, 0.4f);
    return AddSolid(below, "Head", solids.Finish("Head"))->object;
}

ENGINE_MATERIAL("Avatars/Person", "Avatar", [](Material&) {})
ENGINE_MATERIAL("Avatars/Locator Line", "LocatorLine", [](Material&) {})

ENGINE_TEMPLATE("Avatars/Headset", [](SceneObject& root) { BuildHeadset(root, OV_HEADSET); })
ENGINE_TEMPLATE("Avatars/Controller",
                [](SceneObject& root) { BuildController(root, OV_CONTROLLER, 1); })
ENGINE_TEMPLATE("Avatars/Controller Left",
                [](SceneObject& root) { BuildController(root, OV_CONTROLLER_LEFT, -1); })
ENGINE_TEMPLATE("Avatars/Controller Right",
                [](SceneObject& root) { BuildController(root, OV_CONTROLLER_RIGHT, 1); })
ENGINE_TEMPLATE("Avatars/Teleport Beam", [](SceneObject& root) {
    BeginGhost(root, OV_TELEPORT_BEAM)->teleportArc = root.Add<TeleportArc>();
})
// Oneself in a photo.
ENGINE_TEMPLATE("Avatars/User", [](SceneObject& root) { BuildHeadset(root, OV_HEADSET); })

// ── The name, and whether the microphone is on ──

ENGINE_TEMPLATE("Avatars/Name", [](SceneObject& root) {
    constexpr float WIDTH = 512, HEIGHT = 128, ICON = 72, SIDE = 22;
    auto rect = RectTransform::Create("Canvas", root.transform)->transform.As<RectTransform>();
    parts::InMiddle(rect, {WIDTH, HEIGHT});
    rect->object->Add<Canvas>()->pixels_per_unit = 1;
    auto dialog = root.Add<Dialog>();
    dialog->alreadyPositioned = true;
    dialog->automaticKeyboard = false;
    dialog->backgroundColor = {0, 0, 0, 0};
    auto back =
        parts::Fill(parts::AddRect(rect, "Back"), 4, 16, 4, 16)->object->Add<RoundedPanel>();
    back->color = parts::BUBBLE;
    back->radius = 40;
    auto text = parts::AddText(rect, "Text", "", 60, Align::MiddleCenter, {1, 1, 1, 1});
    parts::Fill(text->transform.As<RectTransform>(), SIDE, 16, SIDE + ICON, 16);
    auto icon = [&](const char* name, const std::string& drawing, Color color) {
        auto place = parts::AddRect(rect, name);
        place->SetAnchors({1, 0.5f}, {1, 0.5f});
        place->SetOffsets({-SIDE - ICON + 6, -ICON / 2}, {-SIDE + 6, ICON / 2});
        auto picture = place->object->Add<Picture>();
        picture->texture = signs::Drawing(drawing);
        picture->material = Resource<Material>("Dialogs/Drawing");
        picture->color = color;
        place->object->SetActive(false);
    };
    icon("Micro On", MICROPHONE, {0.6f, 1, 0.65f, 1});
    icon("Micro Off", MICROPHONE_OFF, {1, 0.45f, 0.4f, 1});
})
