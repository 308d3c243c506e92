// Brings something nearer to the eye by this part of its distance, in parallel views of a metre: what
// lies on a surface is to win against it. Holds for either order of depth.
vec4 nearer(vec4 clip, float part)
{
    clip.z += part * (e_projection[3][3] == 0.0 ? e_projection[3][2] : -e_projection[2][2]);
    return clip;
}
