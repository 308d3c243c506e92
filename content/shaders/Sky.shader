// The sky by day: pale at the horizon, with a few soft clouds; below it the haze over the ground.
keywords CLOUDS
default _Tint 1 1 1 1

pass SKY
cull off
depth test
--vertex
layout(location = 0) in vec4 position;
out vec3 way;
void main()
{
    vec4 place = e_object_to_world * position;
    way = place.xyz - e_camera_position;
    gl_Position = e_view_projection * place;
}
--fragment
uniform vec4 _Tint;
in vec3 way;
out vec4 result;

float noise(vec2 p)
{
    vec2 cell = floor(p), f = fract(p);
    f = f * f * (3.0 - 2.0 * f);
    vec4 corners = fract(sin(vec4(0.0, 1.0, 57.0, 58.0) + dot(cell, vec2(1.0, 57.0))) * 43758.5453);
    return mix(mix(corners.x, corners.y, f.x), mix(corners.z, corners.w, f.x), f.y);
}

void main()
{
    vec3 d = normalize(way);
    float up = max(d.y, 0.0);
    vec3 sky = mix(vec3(0.62, 0.75, 0.88), vec3(0.10, 0.26, 0.62), pow(up, 0.55));
#ifdef CLOUDS
    if (d.y > 0.03) {
        vec2 p = d.xz / (d.y + 0.12) * 1.3;
        float cover = noise(p) * 0.55 + noise(p * 2.3 + 7.0) * 0.3 + noise(p * 5.1 + 3.0) * 0.15;
        sky = mix(sky, vec3(0.95), smoothstep(0.52, 0.8, cover) * smoothstep(0.03, 0.2, d.y) * 0.8);
    }
#endif
    vec3 ground = mix(vec3(0.50, 0.54, 0.56), vec3(0.25, 0.26, 0.25), min(-d.y * 3.0, 1.0));
    result = vec4(mix(sky, ground, smoothstep(0.005, -0.015, d.y)) * _Tint.rgb, 1.0);
}
