// Flat controls over the window's picture. They exist for one frame: whoever wants them says so
// again in the next.

#include "engine/frame/Steps.h"
#include "engine/gpu/ColorBytes.h"
#include "engine/ui/Controls.h"
#include "engine/ui/Painting.h"
#include "engine/ui/TextLayout.h"

namespace engine {

namespace {

// Shared by one frame's controls: the hook empties it, controls add to it, and Show draws it.
Painting& ThePainting()
{
    static Painting painting;
    return painting;
}

// In the picture's units, whose y runs up.
Rect Upright(Rect place)
{
    // In a picture 600 high, a place at y 10 with height 20 starts at 570.
    return {place.x, float(Display::Target()->Height()) - place.y - place.height, place.width,
            place.height};
}

// The right and lower edges are excluded, so controls that touch don't share a pixel.
bool Contains(const Rect& place, Vector2 pixel)
{
    return pixel.x >= place.x && pixel.y >= place.y && pixel.x < place.x + place.width &&
           pixel.y < place.y + place.height;
}

void PaintText(Rect place, std::string_view text, Align align)
{
    const TextStyle style{.size = 16, .align = align, .rich = false};
    const float share = align == Align::MiddleCenter ? 0.5f : 0;
    PaintLetters(ThePainting(), LayOut(text, style, {1, 1, 1}, place.width, place.height),
                 CanvasMaterials::Letters(), Upright(place), Vector2(share));
}

void Show(const Painting& painting)
{
    // Kept between frames and refilled, so buffer and mesh are created just once.
    static Ref<CommandBuffer> commands;
    static Ref<Mesh> mesh;
    if (!commands)
        commands = CommandBuffer::Create("Screen controls");
    if (!mesh)
        mesh = Mesh::Create("Screen controls");
    mesh->vertices.clear();
    mesh->colors.clear();
    mesh->uv.clear();
    mesh->sub_meshes.clear();

    const Ref<RenderTexture> target = Display::Target();
    // Scales pixels to the unit square: x 400 in a picture 800 wide becomes 0.5.
    const Matrix4x4 place =
        glm::scale(Matrix4x4(1), Vector3(1.0f / target->Width(), 1.0f / target->Height(), 1));
    commands->Clear();
    commands->SetTarget(target);
    commands->ClearTarget(true, false); // they stand before everything
    commands->UseUnitSquare();
    for (const PaintRun& run : painting.runs) {
        SubMesh& part = mesh->sub_meshes.emplace_back();
        // Each run counts its vertices from 0, but all share one mesh. After 8 earlier vertices,
        // index 2 becomes 10.
        const auto first = uint32_t(mesh->vertices.size());
        for (uint32_t index : run.indices)
            part.indices.push_back(first + index);
        for (const PaintVertex& vertex : run.vertices) {
            mesh->vertices.push_back(vertex.position);
            mesh->colors.push_back(ColorBytes(vertex.color));
            mesh->uv.push_back(vertex.uv);
        }
        Properties block;
        block.Set("_MainTex", run.texture);
        commands->Draw(mesh, int(mesh->sub_meshes.size()) - 1, place, run.material, 0, block);
    }
    // The draws above are only recorded, so the mesh has to be complete and marked as changed
    // before Execute runs them.
    mesh->Changed();
    Execute(*commands);
}

const bool HOOKED = AddHook(
    Hook::Cameras,
    [] {
        if (!Display::eyes.empty())
            return; // there is no window to see them in
        ScreenGui gui;
        ThePainting().Clear();
        CallGui([&](Component& component) { component.OnGui(gui); });
        if (!ThePainting().runs.empty())
            Show(ThePainting());
    },
    5); // after the cameras, before the window shows it all

} // namespace

std::span<const ScreenGui::Input> ScreenGui::Inputs() const
{
    return Window::Inputs();
}

void ScreenGui::Text(Rect place, std::string_view text)
{
    PaintText(place, text, Align::UpperLeft);
}

// A click needs the button to go down and come up within the same place; pressing on one button
// and releasing on another clicks neither. Inputs are read in order, so both may fall into one
// frame.
bool ScreenGui::Button(Rect place, std::string_view text)
{
    // One for all buttons, as none of them lasts beyond its frame. It starts outside the picture,
    // so a release without a press hits nothing there.
    static Vector2 pressed{-1}; // where the mouse went down, until it comes up
    bool clicked = false;
    for (const Input& input : Inputs()) {
        if (input.kind == Input::MouseDown && input.button == 0)
            pressed = input.pixel;
        if (input.kind == Input::MouseUp && input.button == 0)
            clicked |= Contains(place, pressed) && Contains(place, input.pixel);
    }
    Painting& painting = ThePainting();
    // Added before the text, since Show draws the runs in order and the letters must end up on
    // top.
    painting.AddQuad(painting.Run(CanvasMaterials::Pictures(), Texture::White()), Upright(place),
                     {0, 0, 1, 1}, {0.25f, 0.25f, 0.25f, 0.9f});
    PaintText(place, text, Align::MiddleCenter);
    return clicked;
}

} // namespace engine
