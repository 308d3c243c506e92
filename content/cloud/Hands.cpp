// Hands of people who work without controllers: a palm and five fingers on sixteen bones, written
// as the bytes from which O_Hand builds both sides. Metres; the right hand lies on its palm, the
// fingers point along +Z, the thumb to -X, and the wrist is the origin.

#include <cstring>

#include "cloud/O_Hand.h"
#include "content/OverlayIds.h"
#include "content/vrui/Solids.h"

using namespace engine;

namespace {

constexpr int WRIST = 0;

struct Finger {
    Vector3 knuckle, direction;
    std::array<float, 3> lengths;
    float radius;
};
constexpr int BONES_EACH = 3;
const std::vector<Finger>& Fingers()
{
    static const std::vector<Finger> fingers{
        {{-0.022f, -0.006f, 0.022f}, {-0.62f, -0.1f, 0.78f}, {0.046f, 0.034f, 0.028f}, 0.0118f},
        {{-0.029f, 0.001f, 0.089f}, {-0.08f, 0, 1}, {0.043f, 0.026f, 0.023f}, 0.0092f},
        {{-0.0095f, 0.002f, 0.093f}, {-0.01f, 0, 1}, {0.047f, 0.030f, 0.024f}, 0.0095f},
        {{0.0105f, 0.001f, 0.089f}, {0.05f, 0, 1}, {0.043f, 0.028f, 0.023f}, 0.0089f},
        {{0.029f, -0.001f, 0.081f}, {0.13f, 0, 1}, {0.034f, 0.021f, 0.021f}, 0.0077f}};
    return fingers;
}

// ── The skin ──

std::vector<Vector3> Ring(Vector3 middle, Vector3 right, Vector3 up)
{
    constexpr int CORNERS = 14;
    std::vector<Vector3> ring;
    for (int i = 0; i < CORNERS; ++i) {
        const float turn = glm::radians(360.0f * float(i) / CORNERS);
        ring.push_back(middle + right * std::cos(turn) + up * std::sin(turn));
    }
    return ring;
}

void AddPalm(Solids& solids)
{
    struct Section {
        float along, across, half_width, half_height;
    };
    std::vector<std::vector<Vector3>> sections;
    for (const Section& at :
         {Section{-0.012f, 0, 0.001f, 0.001f}, Section{-0.010f, 0, 0.021f, 0.013f},
          Section{0.005f, 0, 0.026f, 0.0165f}, Section{0.03f, -0.001f, 0.035f, 0.0165f},
          Section{0.06f, 0, 0.040f, 0.0145f}, Section{0.083f, 0, 0.0395f, 0.0115f},
          Section{0.093f, 0, 0.033f, 0.008f}, Section{0.095f, 0, 0.001f, 0.001f}})
        sections.push_back(
            Ring({at.across, 0, at.along}, {at.half_width, 0, 0}, {0, at.half_height, 0}));
    solids.AddSkin(sections);
}

// From within the palm to a round tip; a little thicker at the joints.
void AddFinger(Solids& solids, const Finger& finger)
{
    const Vector3 along = Normalized(finger.direction);
    const Vector3 right = Normalized(glm::cross(Vector3(0, 1, 0), along)),
                  up = glm::cross(along, right);
    const float length = finger.lengths[0] + finger.lengths[1] + finger.lengths[2];
    std::vector<std::vector<Vector3>> sections;
    auto add = [&](float distance, float thickness) {
        const float radius = finger.radius * thickness;
        sections.push_back(
            Ring(finger.knuckle + along * distance, right * radius, up * radius * 0.92f));
    };
    add(-0.014f, 0.05f);
    add(-0.012f, 0.9f);
    constexpr int STEPS = 16;
    for (int i = 0; i <= STEPS; ++i) {
        const float part = float(i) / STEPS, distance = part * (length - finger.radius);
        float joint = 0;
        for (const float at : {finger.lengths[0], finger.lengths[0] + finger.lengths[1]})
            joint += std::exp(-std::pow((distance - at) / 0.006f, 2.0f));
        add(distance, 1.03f - 0.2f * part + 0.05f * joint);
    }
    for (const float turn : {25.0f, 50.0f, 70.0f, 84.0f, 90.0f})
        add(length - finger.radius * (1 - std::sin(glm::radians(turn))),
            0.83f * std::cos(glm::radians(turn)) + 0.001f);
    solids.AddSkin(sections);
}

// ── What holds it ──

// A vertex near a joint hangs on both bones.
BoneWeights WeightsOf(int finger, Vector3 vertex)
{
    if (finger == 0)
        return {{WRIST, 0, 0, 0}, {1, 0, 0, 0}};
    constexpr float BEND = 0.007f; // metres before and after a joint
    const Finger& shape = Fingers().at(size_t(finger) - 1);
    const float along = glm::dot(vertex - shape.knuckle, Normalized(shape.direction));
    const int first = 1 + (finger - 1) * BONES_EACH;
    int before = WRIST;
    float joint = 0;
    for (int i = 0; i < BONES_EACH; ++i) {
        const float beyond = std::clamp((along - joint) / BEND * 0.5f + 0.5f, 0.0f, 1.0f);
        if (beyond < 1)
            return {{before, first + i, 0, 0}, {1 - beyond, beyond, 0, 0}};
        before = first + i;
        joint += shape.lengths[size_t(i)];
    }
    return {{before, 0, 0, 0}, {1, 0, 0, 0}};
}

// ── As bytes ──

class Writer {
public:
    template <class T>
    void Add(T value)
    {
        const auto* from = reinterpret_cast<const uint8_t*>(&value);
        bytes.insert(bytes.end(), from, from + sizeof value);
    }
    void AddPlace(Vector3 p) // the shape has its axes otherwise
    {
        Add(-p.z);
        Add(p.y);
        Add(p.x);
    }
    std::vector<uint8_t> bytes;
};

void WriteBones(Writer& out)
{
    const auto& fingers = Fingers();
    out.Add(int32_t(1 + fingers.size() * BONES_EACH));
    auto add = [&out](int id, int parent, Vector3 at) {
        out.Add(int16_t(id));
        out.Add(int16_t(parent));
        out.AddPlace(at);
        out.AddPlace(Vector3(0)); // a straight hand
    };
    add(WRIST, -1, Vector3(0));
    int id = WRIST + 1;
    for (const Finger& finger : fingers) {
        int parent = WRIST;
        Vector3 at = finger.knuckle;
        for (const float length : finger.lengths) {
            add(id, parent, at);
            parent = id++;
            at = Normalized(finger.direction) * length;
        }
    }
}

std::vector<uint8_t> RightHand()
{
    constexpr float NORMAL_UNIT = 16384, WEIGHT_UNIT = 32768;
    Solids solids;
    AddPalm(solids);
    for (const Finger& finger : Fingers()) {
        solids.part++;
        AddFinger(solids, finger);
    }
    const auto mesh = Owned(solids.Finish("Hand"));
    const auto& indices = mesh->sub_meshes.at(0).indices;
    Writer out;
    out.Add(int32_t(mesh->vertices.size()));
    out.Add(int32_t(indices.size()));
    for (const Vector3& vertex : mesh->vertices)
        out.AddPlace(vertex);
    for (size_t i = 0; i < mesh->vertices.size(); ++i)
        out.Add(uint64_t(0));
    for (const uint32_t index : indices)
        out.Add(uint16_t(index));
    for (const Vector3& normal : mesh->normals)
        for (const float part : {-normal.z, normal.y, normal.x})
            out.Add(int16_t(part * NORMAL_UNIT));
    for (size_t i = 0; i < mesh->vertices.size(); ++i) {
        const BoneWeights held = WeightsOf(int(mesh->uv[i].x), mesh->vertices[i]);
        for (int k = 0; k < 4; ++k) {
            out.Add(int16_t(held.bones[size_t(k)]));
            out.Add(uint16_t(held.weights[k] * WEIGHT_UNIT));
        }
    }
    WriteBones(out);
    return out.bytes;
}

void BuildHand(SceneObject& root, int overlay_id, bool is_right)
{
    auto ghost = root.Add<O_Hand>();
    ghost->overlay_id = overlay_id;
    ghost->isRightHand = is_right;
    ghost->rightHandShape = Resource<HandShapeAsset>("HandShapeAsset");
    auto skin = SceneObject::Create("Skin", root.transform)->Add<SkinnedRenderer>();
    skin->materials = {Resource<Material>("Avatars/Person")};
}

} // namespace

ENGINE_ASSET("HandShapeAsset", [](HandShapeAsset& shape) { shape.bytes = RightHand(); })
ENGINE_TEMPLATE("Avatars/Hand Left",
                [](SceneObject& root) { BuildHand(root, OV_HAND_LEFT, false); })
ENGINE_TEMPLATE("Avatars/Hand Right",
                [](SceneObject& root) { BuildHand(root, OV_HAND_RIGHT, true); })
