#include "cloud/BinaryBuilder.h"

#include <cstring>

#include "engine/platform/Numbers.h"

using namespace engine;

namespace {
constexpr int BITS = 10, LOW = (1 << BITS) - 1;
constexpr float STEPS_PER_DEGREE = 2.8444445f, DEGREES_PER_STEP = 0.3515625f;
} // namespace

void BinaryBuilder::AddLowPrecisionQuaternion(Quaternion q)
{
    const Vector3 angles = EulerDegrees(q);
    int32_t word = 0;
    for (int axis = 0; axis < 3; ++axis) // a full turn is none
        word = word << BITS | (ToInt(RoundEven(double(angles[axis] * STEPS_PER_DEGREE))) & LOW);
    AddInt(word);
}

void BinaryBuilder::OverwriteInt(size_t position, int32_t i)
{
    if (position + sizeof i > buffer.size())
        throw std::out_of_range("nothing is written there yet");
    std::memcpy(&buffer[position], &i, sizeof i);
}

Quaternion BinaryUnbuilder::NextLowPrecisionQuaternion()
{
    const int32_t word = NextInt();
    return Euler(
        Vector3(float(word >> 2 * BITS & LOW), float(word >> BITS & LOW), float(word & LOW)) *
        DEGREES_PER_STEP);
}
