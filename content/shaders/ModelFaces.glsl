// Faces of the model: how they are placed, what material a side has, and how it is lit. The records
// are those of src/render/GpuLayouts.h.

vec3 unpack_normal(uint word)
{
    float x = float(int(word & 255u) - 128), y = float(int(word) >> 24);
    float z = 126.0 - max(abs(x), abs(y));
    return normalize(vec3(x, y, (word & 256u) != 0u ? -z : z));
}
