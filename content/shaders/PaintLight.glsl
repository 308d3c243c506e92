// Soft light from above the eye: a colour reads the same on all spheres, in every scene and on both
// sides of a surface.
vec3 e_in_soft_light(vec3 color, vec3 to_eye, vec3 side)
{
    vec3 n = normalize(side), eye = normalize(to_eye);
    n = dot(n, eye) < 0.0 ? -n : n;
    float facing = dot(n, normalize(eye + vec3(0.0, 0.7, 0.0)));
    float gloss = pow(max(facing, 0.0), 60.0);
    return color * (0.3 + 0.72 * max(facing, 0.0)) + vec3(0.1 * gloss);
}
