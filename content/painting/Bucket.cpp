// The paint bucket: its pointers, what its laser and its highlights look like, the quick palette.

#include "content/OverlayIds.h"
#include "content/tools/drawing/Pointers.h"
#include "content/tools/framework/ToolSigns.h"
#include "content/tools/framework/Toolbox.h"
#include "content/vrui/Solids.h"
#include "painting/PaintingSide.h"
#include "painting/T_Bucket.h"

using namespace engine;

namespace {

// Lengths in metres; the bucket stands on its origin, and its opening leans towards the person.
constexpr float BOTTOM = 0.0105f, TOP = 0.0145f, HEIGHT = 0.023f, WALL = 0.0012f;
// Only the bucket leans, about its own bottom; the rod or arrow under it stays upright.
const Vector3 TOWARDS_EYES{-32, 0, 0};

// Paint that wells up over the rim and runs down outside, so that it also shows from the side.
Ref<Mesh> MakePaint()
{
    // The mesh is a fan of lines from the middle outwards. Each line has INWARDS + 1 points on the
    // dome and one more at the lower end of the run, so 33 lines of 8 give 264 vertices.
    constexpr int AROUND = 32, INWARDS = 6;
    constexpr float DOME = 0.0045f, SHORT = 0.003f, LONG = 0.0075f, TEXTURE = 0.03f;
    auto mesh = Mesh::Create("Paint");
    // The last line lies on the first one. With it the index loop can reach for the next line at
    // every step without wrapping around.
    for (int i = 0; i <= AROUND; ++i) {
        const float turn = glm::two_pi<float>() * float(i) / AROUND;
        const Vector3 out{std::cos(turn), 0, std::sin(turn)};
        for (int k = 0; k <= INWARDS; ++k) { // from the middle to the rim
            const float part = float(k) / INWARDS;
            const float radius = (TOP + WALL) * part;
            // The height follows a quarter of an ellipse: HEIGHT + 0.0045 in the middle, about
            // 0.0039 above the rim halfway out, and exactly HEIGHT at the rim. There part is 6 / 6
            // = 1, so the root is of zero and never of a negative number.
            mesh->vertices.push_back(out * radius +
                                     Vector3(0, HEIGHT + DOME * std::sqrt(1 - part * part), 0));
            // The texture is laid on from above, once per 0.03 m, which is a little less than the
            // width of the paint.
            mesh->uv.emplace_back(out.x * radius / TEXTURE, out.z * radius / TEXTURE, 0, 0);
        }
        // Five runs go around the bucket, between 0.003 and 0.0075 long, with 0.00525 where the
        // sine is zero. The factor of turn must be a whole number, or the last line would not meet
        // the first.
        const float runs = SHORT + (LONG - SHORT) * (0.5f + 0.5f * std::sin(5 * turn));
        // The wall narrows downwards, so its radius is taken at the height where the run ends. For
        // the longest run at is 0.674 and the wall's radius 0.0132; the 1.5 * WALL on top gives
        // 0.0150 and holds the paint in front of the steel.
        const float at = 1 - runs / HEIGHT, radius = BOTTOM + (TOP - BOTTOM) * at + 1.5f * WALL;
        mesh->vertices.push_back(out * radius + Vector3(0, HEIGHT - runs, 0));
        // Seen from above, the run has hardly any width and the texture would be smeared along it.
        // Adding the run's length to the radius lets the texture go on down the side.
        mesh->uv.emplace_back(out.x * (radius + runs) / TEXTURE, out.z * (radius + runs) / TEXTURE,
                              0, 0);
    }
    // Has to match the points pushed for each line above: INWARDS + 1 on the dome and one for the
    // run.
    constexpr uint32_t LINE = INWARDS + 2;
    mesh->sub_meshes.resize(1);
    for (uint32_t i = 0; i < AROUND; ++i)
        for (uint32_t k = 0; k + 1 < LINE; ++k) {
            // a and b are the same point on neighbouring lines, a + 1 and b + 1 the next ones
            // outwards. Both triangles go around in the same sense, with (b - a) x (a + 1 - a)
            // pointing up, out of the bucket. At k = 0 the first triangle has no area, as a and b
            // both lie in the middle.
            const uint32_t a = LINE * i + k, b = a + LINE;
            auto& indices = mesh->sub_meshes[0].indices;
            indices.insert(indices.end(), {a, b, a + 1, b, b + 1, a + 1});
        }
    // Normals and bounds are computed from the finished vertices and indices, so they come after
    // both loops, and Changed comes last.
    mesh->ComputeNormals();
    mesh->ComputeBounds();
    mesh->Changed();
    return mesh;
}

void AddBucket(SceneObject& root, Vector3 place)
{
    auto bucket = SceneObject::Create("Bucket", root.transform);
    bucket->transform->SetLocalPosition(place);
    bucket->transform->SetLocalRotation(Euler(TOWARDS_EYES));
    Solids solids;
    // The outline goes from the middle of the bottom up the outer wall, over the rim and back to
    // the axis 1 mm below it. The bucket is thus nearly full of steel, which the paint covers.
    solids.AddTurned({{0, 0},
                      {BOTTOM, 0},
                      {BOTTOM, 0},
                      {TOP, HEIGHT},
                      {TOP, HEIGHT},
                      {TOP - WALL, HEIGHT},
                      {0, HEIGHT - 0.001f}},
                     Matrix4x4(1));
    solids.AddRing(TOP, WALL, Placed({0, HEIGHT, 0}));
    bucket->Add<MeshHolder>()->mesh = solids.Finish("Bucket");
    bucket->Add<MeshRenderer>()->materials = {Resource<Material>("Pointers/Steel")};

    // The paint is a separate object because it has its own material, and a child of the bucket so
    // that it leans along with it.
    auto paint = SceneObject::Create("Paint", bucket->transform);
    paint->Add<MeshHolder>()->mesh = MakePaint();
    paint->Add<MeshRenderer>()->materials = {Resource<Material>("Painting/In Bucket")};
}

constexpr float LENGTH = 0.018f; // of what holds it above the tip, where the hand hides less of it
constexpr float ROD = 0.0016f;

void AddBucketOnRod(SceneObject& root)
{
    // A rod of radius ROD with a point 2 * ROD high, whose tip lies at the origin, where the
    // pointer touches.
    pointers::AddTurned(root, "Rod",
                        {{0, 0}, {ROD, 2 * ROD}, {ROD, LENGTH}, {ROD, LENGTH}, {0, LENGTH}},
                        "Pointers/Steel", Vector3(0));
    AddBucket(root, {0, LENGTH, 0});
}
void AddBucketWithArrow(SceneObject& root)
{
    // Up to TIP this is the arrow's head, pointing down to the origin; above it the outline steps
    // in from 0.0045 to the rod. The bucket sits at the same LENGTH as on the plain rod, so it
    // stays in place when one pointer replaces the other.
    constexpr float TIP = 0.008f;
    pointers::AddTurned(root, "Arrow",
                        {{0, 0},
                         {0.0045f, TIP},
                         {0.0045f, TIP},
                         {ROD, TIP},
                         {ROD, TIP},
                         {ROD, LENGTH},
                         {ROD, LENGTH},
                         {0, LENGTH}},
                        "Pointers/Orange", Vector3(0));
    AddBucket(root, {0, LENGTH, 0});
}

Ref<Texture> Checkerboard()
{
    constexpr int FIELDS = 16;
    Image image{FIELDS, FIELDS};
    for (int i = 0; i < FIELDS * FIELDS; ++i) {
        // Column plus row decides the shade: pixel 1 is in column 1, row 0, odd and therefore
        // light; pixel 17 is in column 1, row 1, even and therefore dark.
        const uint8_t shade = (i % FIELDS + i / FIELDS) % 2 ? 250 : 130;
        image.pixels.insert(image.pixels.end(), {shade, shade, shade, 255});
    }
    auto board = Texture::Create(image);
    // Each field is a single pixel, so smooth filtering would blur the board into grey.
    board->filter = Filter::Point;
    return board;
}

// A clear field with a border.
Ref<Texture> TileBorder()
{
    constexpr int SIDE = 128, BORDER = 3;
    Image image{SIDE, SIDE};
    for (int i = 0; i < SIDE * SIDE; ++i) {
        const int x = i % SIDE, y = i / SIDE;
        // The distance to the nearest edge, counted from 0 on all four sides: x = 2 and x = 125
        // still belong to the border, x = 3 and x = 124 to the field.
        const bool inside = std::min({x, y, SIDE - 1 - x, SIDE - 1 - y}) >= BORDER;
        // The pixels are white, so the tint can come from the material; alpha tells the faint
        // field (40 of 255) from the full border.
        image.pixels.insert(image.pixels.end(), {255, 255, 255, uint8_t(inside ? 40 : 255)});
    }
    auto frame = Texture::Create(image);
    // The frame marks a single tile. If it wrapped, the border would come again on every tile next
    // to it.
    frame->wrap_u = frame->wrap_v = Wrap::Clamp;
    return frame;
}

// The point stands at a corner of the texture; the face that it stands on lies behind, at +Z.
void AddPin(SceneObject& root, const char* drawing)
{
    constexpr float NEEDLE = 0.014f, SIDE = 0.028f;
    // Turning by -20 degrees about X tips the pin's upper end towards -Z, away from the face.
    const Vector3 off_face{-20, 0, 0};
    pointers::AddTurned(root, "Needle", {{0, 0}, {0.0028f, NEEDLE}, {0.0028f, NEEDLE}, {0, NEEDLE}},
                        "Pointers/Black", off_face);
    auto tile = signs::AddTile(root.transform, signs::Kind::Paint, drawing, SIDE);
    // The tile's middle is 0.014 + 0.014 = 0.028 along the leaning needle, at about y = 0.026 and
    // z = -0.010. The offset has to be turned as well as the tile, or the tile would stand off the
    // needle's end.
    tile->transform->SetLocalPosition(Euler(off_face) * Vector3(0, NEEDLE + SIDE / 2, 0));
    tile->transform->SetLocalRotation(Euler(off_face));
}

// The shader gets these as the numbers 0, 1 and 2, so their order must not change on this side
// alone.
enum Pattern { STRIPES, CROSSED, DOTS };
void Highlight(Material& m, Color color, Pattern pattern, float part)
{
    // The pattern's number and the part go to the shader in one vector, the other two places
    // staying zero.
    m.Set("g_vOutlineColor", color);
    m.Set("_Pattern", Vector4(float(pattern), part, 0, 0));
}

// Shared by highlights and rays, so that a ray has the same colour as what it does to a face.
// HAS_IT is grey and partly clear, for targets where nothing would change; the idle ray takes its
// colour with full alpha.
constexpr Color PAINTS{1, 0.45f, 0, 1}, IN_GROUP{0.62f, 0.15f, 0.95f, 1}, TAKES{0, 0.5f, 1, 1},
    HAS_IT{0.45f, 0.47f, 0.5f, 0.75f}, CANNOT{0.9f, 0.05f, 0.05f, 1};

} // namespace

// ── In the bucket; its shader and values are those of what was taken last ──
ENGINE_MATERIAL("Painting/In Bucket", "Paint", [](Material&) {})
ENGINE_MATERIAL("Painting/Default", "Paint",
                [](Material& m) { m.Set("_Color", Color{0.95f, 0.95f, 0.95f, 1}); })
ENGINE_MATERIAL("Painting/Opaque", "Paint", [](Material&) {})
ENGINE_MATERIAL("Painting/Transparent", "PaintClear", [](Material&) {})

POINTER("Painting/Bucket", OV_BUCKET, AddBucketOnRod(root))
POINTER("Painting/Bucket With Arrow", OV_BUCKET_WITH_ARROW, AddBucketWithArrow(root))

// ── Highlights ──
#define HIGHLIGHT(path, ...)                                                                       \
    ENGINE_MATERIAL(path, "PaintHighlight", [](Material& m) { Highlight(m, __VA_ARGS__); })
HIGHLIGHT("Painting/Takes", TAKES, DOTS, 0.5f)
HIGHLIGHT("Painting/Took Already", HAS_IT, DOTS, 0.35f)
HIGHLIGHT("Painting/Paints", PAINTS, STRIPES, 0.3f)
HIGHLIGHT("Painting/Painted Already", HAS_IT, STRIPES, 0.15f)
HIGHLIGHT("Painting/Paints In Group", IN_GROUP, CROSSED, 0.17f)

#define RAY(path, color)                                                                           \
    ENGINE_MATERIAL(path, "OverlayLine", [](Material& m) { m.Set("_Color", color); })
RAY("Painting/Painting Ray", PAINTS)
RAY("Painting/Idle Ray", (Color{HAS_IT.r, HAS_IT.g, HAS_IT.b, 1}))
RAY("Painting/Taking Ray", TAKES)
RAY("Painting/Seeking Ray", (Color{0.45f, 0.7f, 0.95f, 1}))
ENGINE_MATERIAL("Painting/Refused Ray", "OverlayDashes", [](Material& m) {
    // Refusal shows in the dashes as well as in the red, so it can be told apart without seeing
    // the colour.
    m.Set("_Color", CANNOT);
    m.Set("_Dash", Vector4(0.04f, 0, 0, 0));
})

#define STROKE(path, alpha)                                                                        \
    ENGINE_MATERIAL(path, "UnlitTransparent", [](Material& m) {                                    \
        m.Set("_Color", Color{1, 1, 1, alpha});                                                    \
        m.Set("_Cull", 2.0f);                                                                      \
    })
STROKE("Painting/Stroke On Faces", 0.9f)
STROKE("Painting/Stroke On Groups", 0.55f)

// ── The quick palette ──
ENGINE_MATERIAL("Painting/Checkerboard", "Paint",
                [](Material& m) { m.Set("_MainTex", Checkerboard()); })
#define RIM(path, ...)                                                                             \
    ENGINE_MATERIAL(path, "Silhouette", [](Material& m) {                                          \
        m.Set("g_vOutlineColor", Color __VA_ARGS__);                                               \
        m.Set("g_vMaskedOutlineColor", Color{0, 0, 0, 0});                                         \
        m.Set("g_flOutlineWidth", 0.003f);                                                         \
    })
RIM("Painting/Touched Rim", {1, 0.55f, 0, 1})
RIM("Painting/Current Rim", {0.05f, 0.45f, 1, 1})

ENGINE_TEMPLATE("Painting/Materials", [](SceneObject& root) {
    signs::FillCommand(root, "d 7 16.5 4; d 17 16.5 4; d 7 7 4; d 17 7 4", "Materials", "materials",
                       OV_MATERIALS);
})

// ── Texture positioning: pins that say move, turn and skew ──
#define PIN(path, id, drawing) POINTER(path, id, AddPin(root, drawing))
PIN("Painting/Pin Move", OV_PIN_MOVE,
    "l 12 5 12 19; l 5 12 19 12; f 8.5 17 15.5 17 12 22; f 8.5 7 15.5 7 12 2; "
    "f 17 8.5 17 15.5 22 12; f 7 8.5 7 15.5 2 12")
PIN("Painting/Pin Turn", OV_PIN_TURN,
    "a 12 12 6.8 -40 230; a 12 12 7.6 -40 230; f 12.6 1.2 3 3.6 10 11")
PIN("Painting/Pin Skew", OV_PIN_SKEW, "f 2 6 15 6 22 18 9 18")

// Over each other: the texture all around, the face with it, one tile.
#define TEXTURE(path, alpha, order)                                                                \
    ENGINE_MATERIAL(path, "UnlitTransparent", [](Material& m) {                                    \
        m.Set("_Color", Color{1, 1, 1, alpha});                                                    \
        m.queue = order;                                                                           \
    })
TEXTURE("Painting/Texture Around", 0.3f, 3000)
TEXTURE("Painting/Texture", 1, 3001)
ENGINE_MATERIAL("Painting/Tile", "UnlitTransparent", [](Material& m) {
    m.Set("_Color", PAINTS);
    m.Set("_MainTex", TileBorder());
    // One above the face's 3001 and two above the surroundings' 3000. The three lie in the same
    // plane, where distance cannot order them, so the numbers have to stay apart and in this
    // order.
    m.queue = 3002;
})
RAY("Painting/Face Border", (Color{0, 0, 0, 1}))
ENGINE_TEMPLATE("Painting/Edit Texture", [](SceneObject& root) {
    auto tool = root.Add<T_EditUV>();
    // These materials are borrowed from the bucket: the ray's for applyMat and the striped
    // highlight for editingUVMat. A new look for either also shows while a texture is being
    // positioned.
    tool->applyMat = Resource<Material>("Painting/Painting Ray");
    tool->editUVMat = Resource<Material>("Painting/Tile");
    tool->editingUVMat = Resource<Material>("Painting/Paints");
    tool->blackMaterial = Resource<Material>("Painting/Face Border");
    tool->templateOpaqueMat = Resource<Material>("Painting/Texture");
    tool->templateTransparentMat = Resource<Material>("Painting/Texture Around");
    tool->pinOrigin = Resource<O_Pointer>("Painting/Pin Move");
    tool->pinRotate = Resource<O_Pointer>("Painting/Pin Turn");
    tool->pinShear = Resource<O_Pointer>("Painting/Pin Skew");
    tool->nullPtrPrefab = Resource<O_Pointer>("Tools/Empty Hand");
})

static const bool BUCKET = AddTool("Bucket", [](GrayTool& icon) {
    // Puts the folder in front, so "Takes" becomes "Painting/Takes". The names are plain strings
    // that the compiler cannot check; rename a material above and its line here must follow.
    auto look = [](const char* name) {
        return Resource<Material>("Painting/" + std::string(name));
    };
    icon.toolPrefab = Resource<O_Pointer>("Painting/Bucket");
    auto tool = icon.object->Add<T_Bucket>();
    tool->copyMat = look("Takes");
    // Each Noop field gets the grey twin of the look before it, with the same pattern but a
    // smaller part, for a target that already has the material.
    tool->copyMatNoop = look("Took Already");
    tool->changeMat = look("Paints");
    tool->changeMatNoop = look("Painted Already");
    tool->changeMatDigSubgroup = look("Paints In Group");
    tool->applyMat = look("Painting Ray");
    tool->noopApplyMat = look("Idle Ray");
    tool->cantApplyMat = look("Refused Ray");
    tool->takeSphereMat = look("Taking Ray");
    tool->betweenSpheresMat = look("Seeking Ray");
    tool->paintingFaceMat = look("Stroke On Faces");
    tool->paintingGroupMat = look("Stroke On Groups");
    tool->paintBucketWithArrow = Resource<O_Pointer>("Painting/Bucket With Arrow");
    // The same template as toolPrefab, here taken as a bare object and not as a pointer.
    tool->paintBucketEmptyPrefab = Resource<SceneObject>("Painting/Bucket");
    tool->tiledCheckerboard = look("Checkerboard");
    tool->selectedOutlineMaterial = look("Touched Rim");
    tool->currentOutlineMaterial = look("Current Rim");
    tool->defaultMatForPointer = look("Default");
    tool->genericMatForPointerOpaque = look("Opaque");
    tool->genericMatForPointerTransparent = look("Transparent");
    tool->editUVTool = Resource<T_EditUV>("Painting/Edit Texture");
    tool->tableauMaterialsPrefab = Resource<GrayTool>("Painting/Materials");
});

ENGINE_TEMPLATE("PaintingSide", [](SceneObject& root) { root.Add<PaintingSide>(); })
ENGINE_FOLDER("painting", {"PaintingSide"})
