// A rounded picture with a border inside its edge.
queue SEE_THROUGH
default _BorderColor 1 1 1 1
default _Radius 8
default _Width 3

pass CANVAS
cull off
blend alpha
depth test
--vertex
layout(location = 0) in vec4 position;
layout(location = 2) in vec4 color;
layout(location = 3) in vec4 uv;
out vec4 tint;
out vec4 place; // from the middle, and half the size
void main()
{
    tint = color;
    place = uv;
    gl_Position = e_view_projection * (e_object_to_world * position);
}
--fragment
uniform vec4 _BorderColor;
uniform float _Radius, _Width;
in vec4 tint;
in vec4 place;
out vec4 result;
void main()
{
    vec2 beyond = abs(place.xy) - place.zw + _Radius;
    float inside = _Radius - length(max(beyond, 0.0)) - min(max(beyond.x, beyond.y), 0.0);
    float border = 1.0 - smoothstep(_Width - 0.5, _Width + 0.5, inside);
    result = vec4(mix(tint.rgb, _BorderColor.rgb, border), tint.a);
}
