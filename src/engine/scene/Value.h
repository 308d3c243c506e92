#pragma once
// Single-precision values for any thread: vectors, colours, boxes, rotations. Lengths are metres,
// axes left-handed with Y up.

#include <algorithm>
#include <array>
#include <cstdint>
#include <optional>

#include <glm/glm.hpp>
#include <glm/gtc/quaternion.hpp>

namespace engine {

using Vector2 = glm::vec2;
using Vector3 = glm::vec3;
using Vector4 = glm::vec4;
using Quaternion = glm::quat;
using Matrix4x4 = glm::mat4;
struct Color {
    float r = 0, g = 0, b = 0, a = 1;
}; // gamma space, as people name colours
struct Rect {
    float x = 0, y = 0, width = 0, height = 0;
};
struct Ray {
    Vector3 origin, direction;
};
struct Bounds {
    Vector3 center{0}, extents{0}; // extents: half the size
    static Bounds FromMinMax(Vector3 min, Vector3 max);
    Vector3 Min() const;
    Vector3 Max() const;
    void Enclose(Vector3 point);
    void Enclose(const Bounds& other);
    bool Contains(Vector3 point) const;
    std::optional<float> Distance(const Ray& ray) const; // to where the ray enters; 0 from inside
};
bool NearlyEqual(Vector3 a, Vector3 b);                   // squared difference below 9.9999994e-11
Vector3 Normalized(Vector3 v);                            // zero when |v| <= 1e-5
Quaternion Euler(Vector3 degrees);                        // about Z, then X, then Y
Vector3 EulerDegrees(Quaternion q);                       // each angle in [0, 360)
Quaternion Look(Vector3 forward, Vector3 up = {0, 1, 0}); // finite for every input
Quaternion Between(Vector3 from, Vector3 to); // shortest turn, opposite vectors included
float AngleDegrees(Quaternion a, Quaternion b);
Vector3 Slerp(Vector3 a, Vector3 b, float t); // in length too; t is clamped in all three
Quaternion Slerp(Quaternion a, Quaternion b, float t);
Quaternion Nlerp(Quaternion a, Quaternion b, float t);
Vector3 MoveTowards(Vector3 from, Vector3 to, float step);
Quaternion RotateTowards(Quaternion from, Quaternion to, float step_degrees);
Vector4 Row(const Matrix4x4& m, int i);
std::array<Vector4, 6>
FrustumPlanes(const Matrix4x4& view_projection); // left right bottom top near far, positive inside
float ToLinear(float gamma);
float ToGamma(float linear); // the sRGB curve

} // namespace engine
