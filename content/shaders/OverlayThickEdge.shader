// Lines some pixels wide at any distance. Each corner knows both ends of its edge: its own, and the
// other one in place of a normal; uv.y says to which side it goes.
queue 2495
default _Color 1 1 1 1
default _Pixels 4 0 0 0

pass EDGES
cull off
--vertex
layout(location = 0) in vec4 position;
layout(location = 1) in vec3 normal;
layout(location = 3) in vec4 uv;
uniform vec4 _Pixels;
void main()
{
    vec4 own = e_view_projection * (e_object_to_world * position);
    vec4 other = e_view_projection * (e_object_to_world * vec4(normal, 1.0));
    // An end behind the eye is brought before it, or the line would fold over.
    const float NEAR = 0.01;
    if (own.w < NEAR)
        own = mix(other, own, clamp((other.w - NEAR) / max(other.w - own.w, 1e-6), 0.0, 1.0));
    if (other.w < NEAR)
        other = mix(own, other, clamp((own.w - NEAR) / max(own.w - other.w, 1e-6), 0.0, 1.0));
    vec2 size = e_target_size.xy;
    vec2 way = (other.xy / other.w - own.xy / own.w) * size * (uv.x > 0.5 ? -1.0 : 1.0);
    vec2 across = length(way) > 1e-4 ? normalize(vec2(-way.y, way.x)) : vec2(0.0, 1.0);
    own.xy += across * uv.y * _Pixels.x / size * own.w;
    own.z -= 0.0005 * own.w;
    gl_Position = own;
}
--fragment
uniform vec4 _Color;
out vec4 result;
void main()
{
    result = _Color;
}
