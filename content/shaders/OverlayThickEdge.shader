// Lines some pixels wide at any distance: four corners for each edge, moved apart on the target.
queue 2495
default _Color 1 1 1 1
default _Pixels 4 0 0 0

--common
#include "Nearer.glsl"

pass EDGES
cull off
--vertex
uniform vec4 _Pixels;
uniform samplerBuffer cb_projpos; // see OverlayThickEdgeEnds
void main()
{
    int edge = gl_VertexID / 4, corner = gl_VertexID % 4;
    vec4 a = texelFetch(cb_projpos, 2 * edge), b = texelFetch(cb_projpos, 2 * edge + 1);
    vec2 size = e_target_size.xy;
    vec2 way = (b.xy / b.w - a.xy / a.w) * size;
    vec2 across = length(way) > 1e-4 ? normalize(vec2(-way.y, way.x)) : vec2(0.0, 1.0);
    vec4 own = corner < 2 ? a : b;
    own.xy += across * (corner % 2 == 0 ? -_Pixels.x : _Pixels.x) / size * own.w;
    gl_Position = nearer(own, 0.003);
}
--fragment
uniform vec4 _Color;
out vec4 result;
void main()
{
    result = _Color;
}
