// The solid of colours: each point shows its own, as hue, saturation and value.

pass COLORS
cull back
--vertex
layout(location = 0) in vec4 position;
layout(location = 3) in vec4 uv;
out vec3 around; // hue and saturation as a direction and its length, which may be mixed; value
void main()
{
    float turn = uv.x * 6.2831853;
    around = vec3(cos(turn) * uv.y, sin(turn) * uv.y, uv.z);
    gl_Position = e_view_projection * (e_object_to_world * position);
}
--fragment
in vec3 around;
out vec4 result;
void main()
{
    float hue = atan(around.y, around.x) / 6.2831853;
    vec3 k = mod(vec3(5.0, 3.0, 1.0) + hue * 6.0, 6.0);
    vec3 missing = clamp(min(k, 4.0 - k), 0.0, 1.0) * min(length(around.xy), 1.0);
    result = vec4(pow(around.z * (1.0 - missing), vec3(2.2)), 1.0);
}
