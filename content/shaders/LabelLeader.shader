// The leaders of labels: lines some pixels wide at any distance, with an edge on both sides. See
// OverlayThickEdge.
queue 2495
default _Color 0 0 0 1
default _EdgeColor 1 1 1 1
default _Pixels 3.5 0 0 0

--common
#include "Nearer.glsl"

pass EDGES
cull off
--vertex
uniform vec4 _Pixels;
uniform samplerBuffer cb_projpos;
out float across_line; // -1 to 1
void main()
{
    int edge = gl_VertexID / 4, corner = gl_VertexID % 4;
    vec4 a = texelFetch(cb_projpos, 2 * edge), b = texelFetch(cb_projpos, 2 * edge + 1);
    vec2 size = e_target_size.xy;
    vec2 way = (b.xy / b.w - a.xy / a.w) * size;
    vec2 across = length(way) > 1e-4 ? normalize(vec2(-way.y, way.x)) : vec2(0.0, 1.0);
    vec4 own = corner < 2 ? a : b;
    across_line = corner % 2 == 0 ? -1.0 : 1.0;
    own.xy += across * across_line * _Pixels.x / size * own.w;
    gl_Position = nearer(own, 0.003);
}
--fragment
uniform vec4 _Color, _EdgeColor;
in float across_line;
out vec4 result;
void main()
{
    result = mix(_Color, _EdgeColor, smoothstep(0.45, 0.75, abs(across_line)));
}
