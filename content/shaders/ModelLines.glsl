// Lines of the model: plain, thick (four side by side) or dashed, in colours.
#ifdef H_EDGE_COLORS
layout(std140) uniform MEdgeColorsArray { // a headset has no room for so many plain values
    vec4 edge_colors[256];
};
#endif
uniform vec4 SkippedContentFrameColor, AlternateStemColor;
uniform vec4 MEdgeWidth; // last: how strong lines are that show through faces
uniform vec4 MEdgeLocalCameraPos; // the head, and 1 / the squared distance at which those end
uniform float MProfileEdgeExtraThickness;

vec3 edge_color(uint color)
{
#ifdef H_EDGE_COLORS
    return color < 243u ? edge_colors[color].rgb : vec3(0.0);
#else
    return color == 1u ? AlternateStemColor.rgb : color == 242u ? SkippedContentFrameColor.rgb : vec3(0.0);
#endif
}

// The end of line `number` of four side by side, `pixels` apart; both ends of the edge in the world.
vec4 beside(vec4 here, vec3 from, vec3 to, int number, float pixels)
{
    vec4 a = e_view_projection * vec4(from, 1.0), b = e_view_projection * vec4(to, 1.0);
    vec2 along = (b.xy * a.w - a.xy * b.w) * e_target_size.xy;
    if (dot(along, along) > 0.0)
        here.xy += normalize(vec2(-along.y, along.x)) * (float(number) - 1.5) * pixels * 2.0 * e_target_size.zw * here.w;
    return here;
}
