/*
 * Keeps a node's points in a GPU buffer, has compute kernels mark the hidden ones there, and draws
 * them for each camera. SetData comes first: it makes the buffer and enters the renderer in a
 * shared set, which a single draw callback walks; Release takes it out again. UpdateAllPoints
 * applies a whole list of boxes and HidePointsInBounds just one, both through Run, so the points
 * needn't be uploaded again when something is hidden. A node without points has no buffer and is
 * neither drawn nor marked.
 */
#include "pointcloud/CustomRenderer.h"

#include <cmath>
#include <set>

#include "core/RunState.h"
#include "engine/gpu/CommandBuffer.h"
#include "engine/scene/Template.h"
#include "tools/overlays/DrawMeshCamera.h"

using namespace engine;

ENGINE_COMPONENT(CustomRenderer)

namespace {

struct PtColor { // as shader and kernels read it
    Vector3 place;
    uint32_t color; // red, green, blue; the upper byte: hidden
};
// Three floats and the colour fill 16 bytes. Padding would shift each point after the first for
// whoever reads the buffer.
static_assert(sizeof(PtColor) == 16);
constexpr int HIDDEN_SHIFT = 24;

struct Shared {
    std::set<Ref<CustomRenderer>> all_custom_renderers; // that own a buffer
    bool draws = false;
};
RunState<Shared> shared;

// Writes four vectors for each box: the centre, from the node's lower corner as the points are,
// with the visible flag, then one for each pair of faces. A normal isn't scaled to length 1, so
// its limit grows along with it: dy (0,1,0) and dz (0,0,3) give the normal (3,0,0), and dx (2,0,0)
// the limit 6, which an offset of 2 along x just reaches. The absolute value keeps the limit
// positive for a mirrored box.
void Encode(const ShowInsn& insn, Vector3 low, std::vector<Vector4>& vectors)
{
    const NotAlignedBounds& box = insn.nabounds;
    auto faces = [&](Vector3 u, Vector3 v, Vector3 across) {
        const Vector3 normal = glm::cross(u, v);
        vectors.emplace_back(normal, std::abs(glm::dot(across, normal)));
    };
    vectors.emplace_back(box.center - low, insn.visible ? -1.0f : 0.0f);
    faces(box.dy, box.dz, box.dx);
    faces(box.dz, box.dx, box.dy);
    faces(box.dx, box.dy, box.dz);
}

} // namespace

void DescribeSpacings(Properties& block, const Spacings& spacings, const BoundingBox& box)
{
    static const Prop LOWER{"_Spacings0"}, UPPER{"_Spacings4"}, MIDDLE{"_Middle"};
    const auto& s = spacings;
    block.Set(LOWER, Vector4(s[0], s[1], s[2], s[3]));
    block.Set(UPPER, Vector4(s[4], s[5], s[6], s[7]));
    // Half the size is also the middle when one counts from the lower corner: 2 in a cube 4 wide.
    block.Set(MIDDLE, Vector4(box.GetBoundsObject().extents, 0));
}

void CustomRenderer::SetData(const NodePoints& points, const BoundingBox& box, const Look& new_look)
{
    // Drops the old buffer first, so that new data without points leaves nothing behind to be
    // drawn.
    Release();
    boundingBox = box;
    look = new_look;
    std::vector<PtColor> all;
    all.reserve(points.verticesToStore.size());
    for (size_t i = 0; i < points.verticesToStore.size(); ++i) {
        const auto& [r, g, b, a] = points.colorsToStore[i];
        // Red 255, green 128, blue 0 become 0x0080FF. Alpha is left out on purpose: its 255 would
        // land in the upper byte and mark the point as hidden.
        all.push_back({points.verticesToStore[i], uint32_t(r | g << 8 | b << 16)});
    }
    if (all.empty())
        return;
    cbuf = Owned(GpuBuffer::Create(int(all.size()), sizeof(PtColor), STORAGE));
    cbuf->Write(all.data(), 0, int(all.size()));
    shared->all_custom_renderers.insert(this);
    // Only the first buffer adds the callback. A second one would draw the whole set twice.
    if (!std::exchange(shared->draws, true))
        DrawMeshCamera::AddDrawMeshes(DrawAll);
}

void CustomRenderer::Release()
{
    cbuf = {};
    // Does nothing if the renderer isn't in the set, so Release may be called at any time and more
    // than once.
    shared->all_custom_renderers.erase(this);
}

// ── Drawing ──

void CustomRenderer::DrawAll(Camera& camera)
{
    for (const auto& renderer : shared->all_custom_renderers)
        if (renderer->Running())
            renderer->Draw(camera);
}

void CustomRenderer::Draw(Camera& camera) const
{
    static const Prop SIZE_X{"_PointSizeX"}, SIZE_Y{"_PointSizeY"}, TRANSFORM{"_Transform"};
    static const Prop POINTS{"_PointBuffer"}, FROM_BUFFER{"FROM_BUFFER"};
    Properties block;
    block.SetKeyword(FROM_BUFFER, true);
    block.Set(SIZE_X, look.pointRadius / float(camera.PixelWidth()));
    block.Set(SIZE_Y, look.pointRadius / float(camera.PixelHeight()));
    block.Set(TRANSFORM, transform->LocalToWorld());
    DescribeSpacings(block, spacings, boundingBox);
    // The node's own box, so that it shows from afar, too.
    const Vector3 half = Box().extents;
    // Centre and half size are the same because the points start at the lower corner: a cube 4
    // wide runs from 0 to 4.
    const Bounds own{half, half};
    const Bounds place = NotAlignedBounds(own, transform->LocalToWorld()).AlignedBounds();
    const int at_once = Gpu().max_buffer_texels; // points that a shader reaches: usually all
    // With 10 points and 4 at once, this draws 4, 4 and 2, from the bytes 0, 64 and 128.
    for (int first = 0; first < cbuf->Count(); first += at_once) {
        block.Set(POINTS, BufferRange{cbuf.Get(), first * int(sizeof(PtColor))});
        DrawProcedural(Topology::Points, {.count = std::min(cbuf->Count() - first, at_once)}, place,
                       look.material, {.camera = &camera, .block = &block});
    }
}

// ── Hiding ──

void CustomRenderer::UpdateAllPoints(const ShowInsns& insns)
{
    if (!HasData())
        return;
    const ShowInsns::Relevant relevant = insns.For(Box());
    auto program = Resource<ComputeProgram>("Shaders/CompBufRemovePts");
    // Counts vectors, not boxes: 3 boxes make 12. It is 0 without boxes, although Run then still
    // passes one blank vector.
    program->Set("_ShowInsnsLength", int(relevant.newest_first.size()) * 4);
    program->Set("_DefaultVisible", relevant.visible_by_default ? -1 : 0);
    Run("ApplyShowInsns", relevant.newest_first);
}

void CustomRenderer::HidePointsInBounds(const NotAlignedBounds& box)
{
    // A box that misses the node costs no work on the GPU.
    if (HasData() && box.Intersects(Box()))
        Run("HidePointsInBounds", {{box, false}});
}

void CustomRenderer::Run(const char* kernel_name, const std::vector<ShowInsn>& newest_first) const
{
    std::vector<Vector4> vectors;
    for (const ShowInsn& insn : newest_first)
        Encode(insn, Box().Min(), vectors);
    if (vectors.empty())
        vectors.emplace_back(0); // a buffer can't be empty
    Owned insns(GpuBuffer::Create(int(vectors.size()), sizeof(Vector4), STORAGE));
    insns->Write(vectors.data(), 0, int(vectors.size()));

    auto program = Resource<ComputeProgram>("Shaders/CompBufRemovePts");
    program->Set("_ShowInsns", insns.Get());
    program->Set("_PointBuffer", cbuf.Get());
    const int kernel = program->FindKernel(kernel_name), width = program->GroupWidth(kernel);
    Owned commands(CommandBuffer::Create(kernel_name));
    // Rounds up: 100 points in groups of 64 need 2 groups. Rounding down would leave the last 36
    // untouched.
    commands->Dispatch(program, kernel, (cbuf->Count() + width - 1) / width);
    Execute(*commands.Get());
}

// Gives one entry for each point, in the order in which SetData got them.
std::vector<bool> CustomRenderer::ReadVisible() const
{
    if (!HasData())
        return {};
    std::vector<PtColor> all(size_t(cbuf->Count()));
    cbuf->Read(all.data(), 0, cbuf->Count());
    std::vector<bool> visible;
    for (const PtColor& point : all)
        visible.push_back(point.color >> HIDDEN_SHIFT == 0);
    return visible;
}
