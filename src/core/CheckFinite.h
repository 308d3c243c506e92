#pragma once
// Tests numbers for NaN and infinity before they reach a transform, an index or a loop limit.

#include <cmath>
#include <concepts>
#include <span>

struct CheckFinite {
    static bool IsFinite(std::floating_point auto x) { return std::isfinite(x); }

    // Points, vectors and rotations of either precision.
    template <class V>
        requires requires(const V& v) { v.x + v.y; }
    static bool IsFinite(const V& v)
    {
        bool finite = IsFinite(v.x) && IsFinite(v.y);
        if constexpr (requires { v.z; })
            finite = finite && IsFinite(v.z);
        if constexpr (requires { v.w; })
            finite = finite && IsFinite(v.w);
        return finite;
    }

    // Matrices, which give their elements as m(row, column).
    template <class M>
        requires requires(const M& m) { m(3, 3) + 0.0; }
    static bool IsFinite(const M& m)
    {
        for (int row = 0; row < 4; ++row)
            for (int column = 0; column < 4; ++column)
                if (!IsFinite(m(row, column)))
                    return false;
        return true;
    }

    static bool IsFinite(std::span<const double> values)
    {
        for (double value : values)
            if (!std::isfinite(value))
                return false;
        return true;
    }
    static bool IsFinite(std::span<const float> values)
    {
        for (float value : values)
            if (!std::isfinite(value))
                return false;
        return true;
    }
};
