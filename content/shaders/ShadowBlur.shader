// Softens a map of depths, up and down and then sideways, into mean and deviation. Between, a texel
// holds both for what is covered, and how much of it is. Differences are taken before squares, so that
// half precision is enough.
keywords BLUR_Y BLUR_LINEAR_AND_SQUARE_PART

pass BLUR
cull off
depth off
--vertex
layout(location = 0) in vec4 position;
layout(location = 3) in vec4 uv;
out vec2 at;
void main()
{
    at = uv.xy;
    gl_Position = e_view_projection * e_object_to_world * position;
}
--fragment
uniform sampler2D _MainTex;
uniform vec4 BlurPixelSize, _Color;
uniform vec4 FloorDepth; // x * its first + y * its second + its third value; the last is 0 without a floor
in vec2 at;
out vec4 result;

const float NOTHING = 64.0; // as far as the map reaches

void main()
{
#if defined(BLUR_Y) || defined(BLUR_LINEAR_AND_SQUARE_PART)
    const float weights[3] = float[3](0.25, 0.5, 0.25);
    vec4 taps[3];
    float covered = 0.0, mean = 0.0;
    for (int i = 0; i < 3; i++) {
#ifdef BLUR_Y
        vec4 tap = textureLod(_MainTex, at + vec2(0.0, float(i - 1) * BlurPixelSize.y), 0.0);
        tap.r /= max(tap.a, 1e-4); // samples of one pixel have been averaged with empty ones
        tap.g = 0.0;
#else
        vec4 tap = textureLod(_MainTex, at + vec2(float(i - 1) * BlurPixelSize.x, 0.0), 0.0);
#endif
        tap.a *= weights[i];
        covered += tap.a;
        mean += tap.a * tap.r;
        taps[i] = tap;
    }
    if (covered < 1e-3) {
#ifdef BLUR_Y
        result = vec4(0.0);
#else
        result = vec4(NOTHING, 0.0, 0.0, 1.0);
#endif
        return;
    }
    mean /= covered;
    float variance = 0.0;
    for (int i = 0; i < 3; i++)
        variance += taps[i].a * (taps[i].g * taps[i].g + (taps[i].r - mean) * (taps[i].r - mean));
    variance /= covered;
#ifdef BLUR_Y
    result = vec4(mean, sqrt(variance), 0.0, covered);
#else
    // Where the map is empty the sun reaches the floor; without one, something a little behind.
    float behind = FloorDepth.w > 0.0 ? max(mean + 0.003, dot(FloorDepth.xyz, vec3(at, 1.0))) : mean + 1.0;
    float all = mix(behind, mean, covered);
    variance = covered * (variance + (mean - all) * (mean - all)) + (1.0 - covered) * (behind - all) * (behind - all);
    result = vec4(all, sqrt(variance), 0.0, 1.0);
#endif
#else
    result = vec4(NOTHING, 0.0, 0.0, 1.0);
#endif
}
