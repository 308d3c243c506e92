/*
 * Turns overlay values into floats and back. Colours and materials pass through one whole number,
 * made by Col2Int and undone by Int2Col. Every read goes through NextFloat, which checks the end
 * and the value, so the other readers inherit both checks.
 */
#include "tools/overlays/FloatStream.h"

#include "engine/platform/ByteReader.h"
#include "engine/platform/Numbers.h"
#include "tools/overlays/OverlayDrawing.h"
#include "tools/overlays/SelectionAssets.h"

using namespace engine;

namespace {
// Bit 24, just above the 24 bits of a colour, marks an outline colour.
constexpr int SILHOUETTE = 0x1000000;
}

// ── Writing ──

void Serialization::Add(Vector3 v)
{
    pos_update.insert(pos_update.end(), {v.x, v.y, v.z});
}
void Serialization::Add(Quaternion q)
{
    pos_update.insert(pos_update.end(), {q.x, q.y, q.z, q.w});
}

int Serialization::Col2Int(Color col)
{
    // Any other alpha is dropped and reads back as 1. {1, 0.5, 0, 1} becomes 255, 128 and 0, thus
    // 0xFF8000.
    if (col.a == 0)
        return -1;
    auto channel = [](float x) {
        return ToInt(RoundEven(double(std::clamp(x, 0.0f, 1.0f)) * 255));
    };
    return channel(col.r) << 16 | channel(col.g) << 8 | channel(col.b);
}

void Serialization::AddPlainOrSilhouetteMat(Ref<Material> mat)
{
    if (!mat)
        Add(-1.0f);
    else if (mat->shader == SelectionAssets::Current().looks.silhouetteShader)
        Add(float(SILHOUETTE |
                  Col2Int(mat->Get<Color>("g_vOutlineColor").value_or(Color{0, 0, 0, 1}))));
    else
        Add(float(Col2Int(OverlayDrawing::GetMaterialColor(mat))));
}

// ── Reading ──

float Deserialization::NextFloat()
{
    if (position >= pos_update.size())
        throw BadRecord("an overlay record ends too soon");
    const float next = pos_update[position++];
    if (!std::isfinite(next))
        throw BadRecord("an overlay record with a number that is none");
    return next;
}
int Deserialization::NextInt()
{
    const float next = NextFloat();
    // Checked before the cast, because converting a float beyond the range of int is undefined. A
    // fraction is cut off towards zero.
    if (std::abs(next) > 0x1FFFFFF)
        throw BadRecord("an overlay record with too large a whole number");
    return int(next);
}

Vector3 Deserialization::NextVector3()
{
    const float x = NextFloat(), y = NextFloat(), z = NextFloat();
    return {x, y, z};
}
Quaternion Deserialization::NextQuaternion()
{
    // The record holds w last, as Add wrote it, but the constructor takes it first, so all four
    // are read before they are rearranged.
    const float x = NextFloat(), y = NextFloat(), z = NextFloat(), w = NextFloat();
    return {w, x, y, z};
}

Color Deserialization::Int2Col(int raw)
{
    if (raw < 0)
        return {0, 0, 0, 0};
    auto channel = [&](int shift) { return float(raw >> shift & 255) / 255; };
    return {channel(16), channel(8), channel(0), 1};
}
Ref<Material> Deserialization::NextPlainOrSilhouetteMat()
{
    const int code = NextInt();
    // No material was written as -1, and so was a fully transparent plain colour; both come back
    // as none.
    if (code < 0)
        return {};
    return code & SILHOUETTE ? SelectionAssets::GetSilhouetteMaterial(Int2Col(code))
                             : SelectionAssets::GetMaterial(Int2Col(code));
}

int Deserialization::CheckVectors(int count) const
{
    // Dividing what is left avoids the overflow that count * 3 could bring. With 7 floats left, 2
    // vectors pass and 3 throw.
    if (count < 0 || size_t(count) > (pos_update.size() - position) / 3)
        throw BadRecord("an overlay record with fewer values than it announces");
    return count;
}
