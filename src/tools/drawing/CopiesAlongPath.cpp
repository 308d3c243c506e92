/*
 * Walks a path piece by piece and sets a copy at every `spacing` metres, measured on through the
 * corners. Place adds up the turns that the path makes at its corners. TurnOfCopies then reduces
 * that sum to what the mode allows.
 */
#include "tools/drawing/CopiesAlongPath.h"

std::vector<Matrix4x4d> CopiesAlongPath::Place(double spacing) const
{
    constexpr double SAME_POINT = 1e-5, ROUNDING = 5e-6; // metres
    std::vector<Matrix4x4d> copies;
    const Vector3d offset = path.front() - source;
    if (offset.magnitude() > SAME_POINT)
        copies.push_back(Matrix4x4d::GetTranslationMatrix(offset));

    Quaterniond turn_of_path, turn;
    double next = spacing; // from the piece's start
    for (size_t i = 1; i < path.size(); ++i) {
        const Vector3d from = path[i - 1], along = path[i] - from;
        const double length = along.magnitude();
        if (i > 1) {
            turn_of_path = Quaterniond::FromToRotation(from - path[i - 2], along) * turn_of_path;
            turn = TurnOfCopies(turn_of_path);
        }
        // With spacing 0.4 on two pieces of 1 m, copies stand at 0.4 and 0.8, then at 0.2, 0.6 and
        // 1.0 of the second.
        for (; next <= length + ROUNDING; next += spacing) {
            if (copies.size() >= most)
                return copies;
            const Vector3d place = from + along * (next / length);
            // The source is moved to the origin first, so that the copy turns about it.
            copies.push_back(Matrix4x4d::GetTranslationRotationMatrix(place, turn) *
                             Matrix4x4d::GetTranslationMatrix(-source));
        }
        next -= length;
    }
    return copies;
}

Quaterniond CopiesAlongPath::TurnOfCopies(const Quaterniond& turn_of_path) const
{
    switch (mode) {
    case RotationMode::NoRotation:
        return Quaterniond::identity;
    case RotationMode::XYPlane:
        return Quaterniond::FromToRotation(turn_of_path * Vector3d::up, Vector3d::up) *
               turn_of_path;
    case RotationMode::AvoidTwist: {
        const Vector3d first = path[1] - path[0];
        // Level and square to the first piece: (1, 0, 0) gives (0, 0, -1).
        const Vector3d bar = turn_of_path * Vector3d(first.z, 0, -first.x);
        return Quaterniond::FromToRotation(bar, {bar.x, 0, bar.z}) * turn_of_path;
    }
    case RotationMode::Free:
        break;
    }
    return turn_of_path;
}
