// Faces of a model that has become the room, each side by itself. Needs Lighting.glsl and
// Shadows.glsl before it.
uniform vec4 _Color, _MainTexSize; // repeats per texture coordinate
const float AROUND = 1.2, SUN = 0.42; // as bright as before, see ModelFacesLight.glsl

#ifdef PASS_LIT_SOLID
uniform float _ZShift; // light faces lie behind dark ones in the same plane
#endif
