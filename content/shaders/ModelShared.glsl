// What all shaders of the model agree on: where animated things are, how near two things in one plane
// are, and what a section plane leaves.

layout(std140) uniform CBufZozeRevezu {
    vec4 shared_table[826];
};
const int ANIM_MATRICES = 58;

// 0 and 1: not animated.
vec3 animated(vec3 p, uint animation)
{
#ifndef H_ANIM_NO_BRANCH
    if (animation > 1u) {
        int at = ANIM_MATRICES + 3 * int(animation);
        vec4 one = vec4(p, 1.0);
        return vec3(dot(shared_table[at], one), dot(shared_table[at + 1], one), dot(shared_table[at + 2], one));
    }
#endif
    return p;
}

// The larger the level, the nearer: faces have up to 28, lines more. One level is two steps of a depth
// buffer with 24 bits.
vec4 on_level(vec4 clip, float level)
{
    clip.z -= clip.w * level * 2.4e-7;
    return clip;
}

// Lines lie on slanted faces, whose depth changes within a pixel. So they come a little nearer, by a
// part of their distance.
vec4 line_on_top(vec4 clip, vec3 world)
{
    vec4 nearer = e_view_projection * vec4(mix(world, e_camera_position, 0.002), 1.0);
    float depth = e_projection[3][3] == 0.0 ? nearer.z / nearer.w : clip.z / clip.w;
    if (clip.w > 0.0 && nearer.w > 0.0)
        clip.z = depth * clip.w;
    return on_level(clip, 32.0);
}

#ifdef CUTPLANE_ENABLED
uniform vec4 CutPlane_PlanePos, CutPlane_StemPlanePos;
#endif
