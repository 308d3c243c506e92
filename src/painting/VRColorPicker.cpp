#include "painting/VRColorPicker.h"

#include "painting/ColorSolid.h"

using namespace engine;

ENGINE_COMPONENT(VRColorPicker)

namespace {

const Prop SHOWN_COLOR{"_Color1"};
constexpr float FAR_FROM_SOLID = 0.16f; // from here on a hand gets the nearest preset
constexpr float DARK = 1.0f / 3;        // below that brightness

struct HSV {
    float hue = 0, saturation = 0, value = 0; // 0 to 1
};

HSV ToHSV(Color color)
{
    const float high = std::max({color.r, color.g, color.b}),
                range = high - std::min({color.r, color.g, color.b});
    if (range <= 0)
        return {0, 0, high};
    float sixth = high == color.r   ? (color.g - color.b) / range
                  : high == color.g ? 2 + (color.b - color.r) / range
                                    : 4 + (color.r - color.g) / range;
    if (sixth < 0)
        sixth += 6;
    return {sixth / 6, range / high, high};
}

Color ToColor(const HSV& hsv)
{
    auto channel = [&](float shift) {
        const float k = std::fmod(shift + hsv.hue * 6, 6.0f);
        return hsv.value * (1 - hsv.saturation * std::clamp(std::min(k, 4 - k), 0.0f, 1.0f));
    };
    return {channel(5), channel(3), channel(1), 1};
}

// The surface of the colour cube in steps of a quarter, and the greys inside.
struct Preset {
    Color color;
    Vector3 place;
};
std::vector<Preset> MakePresets()
{
    constexpr int STEPS = 4;
    std::vector<Preset> presets;
    auto outer = [](int step) { return step == 0 || step == STEPS; };
    for (int r = 0; r <= STEPS; ++r)
        for (int g = 0; g <= STEPS; ++g)
            for (int b = 0; b <= STEPS; ++b)
                if (outer(r) || outer(g) || outer(b) || (r == g && g == b)) {
                    const Color color{float(r) / STEPS, float(g) / STEPS, float(b) / STEPS, 1};
                    presets.push_back({color, VRColorPicker::Col2Vector3(color)});
                }
    return presets;
}

const Preset& NearestPreset(Vector3 place)
{
    static const std::vector<Preset> presets = MakePresets();
    return *std::ranges::min_element(presets, {}, [&](const Preset& preset) {
        const Vector3 way = preset.place - place;
        return glm::dot(way, way);
    });
}

Color Converted(Color color, float (*channel)(float))
{
    return {channel(color.r), channel(color.g), channel(color.b), color.a};
}

} // namespace

// ── Colours and places ──

Vector3 VRColorPicker::Col2Vector3(Color color)
{
    const HSV hsv = ToHSV(color);
    float away = hsv.saturation * color_solid::Radius(hsv.value);
    if (away > 0)
        away += color_solid::CENTRAL_HOLE;
    const float turn = hsv.hue * glm::two_pi<float>();
    return {std::cos(turn) * away, hsv.value, std::sin(turn) * away};
}

Color VRColorPicker::Vector3_2Col(Vector3 place)
{
    const float away = glm::length(Vector2(place.x, place.z));
    const float without_hole =
        away > color_solid::CENTRAL_HOLE ? (away - color_solid::CENTRAL_HOLE) / away : 0;
    Vector3 from_middle{place.x * without_hole, place.y - 1, place.z * without_hole};
    if (from_middle.y <= 0 && glm::dot(from_middle, from_middle) >= 1)
        from_middle = Normalized(from_middle);

    HSV hsv;
    hsv.hue = std::fmod(std::atan2(from_middle.z, from_middle.x) / glm::two_pi<float>() + 2, 1.0f);
    hsv.value = std::clamp(from_middle.y + 1, 0.0f, 1.0f);
    if (hsv.value >= 1e-5f)
        hsv.saturation = std::min(glm::length(Vector2(from_middle.x, from_middle.z)), 1.0f) /
                         color_solid::Radius(hsv.value);
    return ToColor(hsv);
}

Color VRColorPicker::GetLinearColor() const
{
    return Converted(col_gamma, ToLinear);
}
void VRColorPicker::SetLinearColor(Color color)
{
    ApplyColor(Converted(color, ToGamma));
}

// ── The marker and the solid ──

void VRColorPicker::OnStart()
{
    mesh = Owned(Mesh::Create("Colour solid"));
    ApplyColor(col_gamma);
    color_solid::FillIndices(*mesh.Get());
    mesh->Changed();
    object->Get<MeshHolder>()->mesh = mesh.Get();
}

void VRColorPicker::SetInteractable(bool on)
{
    if (std::exchange(interactable, on) != on)
        ApplyColor(col_gamma);
}

void VRColorPicker::ApplyColor(Color color, Vector3 marker, Vector3 line_to)
{
    col_gamma = color;
    Properties shown;
    shown.Set(SHOWN_COLOR, color);
    sphere->SetBlock(shown, 0);
    sphere->transform->SetLocalPosition(marker);
    SetSphereSilhouette(marker.y < DARK ? sphereSilhouetteWhite : sphereSilhouetteBlack);
    if (mesh.Get()) {
        color_solid::FillVertices(*mesh.Get(), marker, line_to);
        mesh->VerticesChanged();
    }
}

void VRColorPicker::SetSphereSilhouette(Ref<Material> silhouette)
{
    sphere->materials.resize(1);
    if (interactable)
        sphere->materials.push_back(silhouette);
}

// ── Hands ──

void VRColorPicker::DoHover(const std::vector<Vector3>& world_positions)
{
    while (hover_spheres.size() > world_positions.size()) {
        Destroy(hover_spheres.back()->object);
        hover_spheres.pop_back();
    }
    for (size_t i = 0; i < world_positions.size(); ++i) {
        if (i == hover_spheres.size()) {
            hover_spheres.push_back(Instantiate(sphere, transform));
            hover_spheres[i]->materials = {sphereSilhouetteNearby};
        }
        const Vector3 place = transform->PointToLocal(world_positions[i]);
        hover_spheres[i]->transform->SetLocalPosition(Col2Vector3(Vector3_2Col(place)));
    }
}

void VRColorPicker::DoDrag(Vector3 world_position)
{
    const Vector3 hand = transform->PointToLocal(world_position);
    const Color color = Vector3_2Col(hand);
    const Vector3 inside = Col2Vector3(color);
    if (glm::distance(hand, inside) <= FAR_FROM_SOLID) {
        ApplyColor(color, inside, inside);
    } else {
        const Preset preset = NearestPreset(hand);
        ApplyColor(preset.color, hand, preset.place);
    }
    DoHover({});
}
