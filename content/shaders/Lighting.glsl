// Light from around, from the light probes: as strong as it reaches a surface with this normal.
vec3 e_light_from(vec3 n)
{
    vec4 one = vec4(n, 1.0);
    vec4 two = n.xyzz * n.yzzx;
    vec3 light = vec3(dot(e_probe[0], one), dot(e_probe[1], one), dot(e_probe[2], one));
    light += vec3(dot(e_probe[3], two), dot(e_probe[4], two), dot(e_probe[5], two));
    light += e_probe[6].rgb * (n.x * n.x - n.y * n.y);
    return max(light, 0.0);
}

vec3 e_with_fog(vec3 color, vec3 world)
{
    if (e_fog.x == 0.0)
        return color;
    float far = distance(world, e_camera_position);
    float left = e_fog.x == 1.0 ? (e_fog.z - far) / max(e_fog.z - e_fog.y, 1e-6) : exp2(-1.442695 * e_fog.w * far * e_fog.w * far);
    return mix(e_fog_color.rgb, color, clamp(left, 0.0, 1.0));
}
