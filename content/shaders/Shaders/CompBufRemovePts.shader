// Marks dots of a point cloud as hidden, in the upper byte of their colour. An instruction is a box
// in four vectors: its centre, with -1 if it shows what lies inside and 0 if it hides it; then for
// each pair of opposite faces their normal and how far they are from the centre along it.
--common
buffer _PointBuffer { uvec4 points[]; };
uniform usamplerBuffer _ShowInsns;

bool between(vec3 q, int at)
{
    vec4 faces = uintBitsToFloat(texelFetch(_ShowInsns, at));
    return abs(dot(q, faces.xyz)) <= faces.w;
}
bool contains(int insn, vec3 point)
{
    vec3 q = point - uintBitsToFloat(texelFetch(_ShowInsns, insn)).xyz;
    return between(q, insn + 1) && between(q, insn + 2) && between(q, insn + 3);
}
void show(uint i, bool visible)
{
    points[i].w = (points[i].w & 0xFFFFFFu) | (visible ? 0u : 1u << 24);
}

// The first instruction that contains a dot decides; without one _DefaultVisible does.
kernel ApplyShowInsns
--compute
layout(local_size_x = 64) in;
uniform int _ShowInsnsLength; // vectors
uniform int _DefaultVisible;  // -1, or 0: hidden
void main()
{
    uint i = uint(e_thread);
    if (i >= uint(points.length()))
        return;
    vec3 point = uintBitsToFloat(points[i].xyz);
    bool visible = _DefaultVisible != 0;
    for (int insn = 0; insn < _ShowInsnsLength; insn += 4)
        if (contains(insn, point)) {
            visible = uintBitsToFloat(texelFetch(_ShowInsns, insn).w) != 0.0;
            break;
        }
    show(i, visible);
}

kernel HidePointsInBounds
--compute
layout(local_size_x = 64) in;
void main()
{
    uint i = uint(e_thread);
    if (i < uint(points.length()) && contains(0, uintBitsToFloat(points[i].xyz)))
        show(i, false);
}
