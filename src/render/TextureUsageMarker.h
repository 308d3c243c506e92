#pragma once
// Which of a big mesh's texture slots are taken. A texture with a normal, roughness and metalness
// map takes two neighbouring ones. Pairs come from the top and singles from the bottom, so that
// they don't break each other up.

#include <bit>
#include <cstdint>

class TextureUsageMarker {
public:
    explicit TextureUsageMarker(int max_count)
        : full_usage_mask((uint64_t(1) << max_count) - 1),
          full_usage_mask_without_highest_bit(full_usage_mask >> 1)
    {
    }

    void AddUsage(int bit, bool is_double) { current_usage_mask |= Mask(bit, is_double); }
    void RemoveUsage(int bit, bool is_double) { current_usage_mask &= ~Mask(bit, is_double); }

    uint64_t SingleFreeBits() const { return full_usage_mask & ~current_usage_mask; }
    uint64_t DoubleFreeBits() const // those free together with the next one
    {
        return ~(current_usage_mask | current_usage_mask >> 1) &
               full_usage_mask_without_highest_bit;
    }
    bool AnySingleFreeBit() const { return SingleFreeBits() != 0; }
    bool AnyDoubleFreeBit() const { return DoubleFreeBits() != 0; }
    int GetSingleFreeBit() const { return std::countr_zero(SingleFreeBits()); }
    int GetDoubleFreeBit() const { return 63 - std::countl_zero(DoubleFreeBits()); }

    bool AnyTwoSingleFreeBits() const
    {
        uint64_t s = SingleFreeBits();
        return (s & (s - 1)) != 0;
    }
    bool AnyDoubleAndSingleFreeBits() const // one pair, and a slot outside it
    {
        uint64_t d = DoubleFreeBits();
        return (d & (d - 1)) != 0 || (d != 0 && 3 * d != SingleFreeBits());
    }
    bool AnyTwoDoubleFreeBits() const // two pairs that don't overlap
    {
        uint64_t d = DoubleFreeBits(), e = d & (d - 1);
        return e != 0 && d != (e ^ (e >> 1));
    }
    int CurrentUsageCount() const { return std::popcount(current_usage_mask); }

private:
    uint64_t full_usage_mask, full_usage_mask_without_highest_bit;
    uint64_t current_usage_mask = 0;

    static uint64_t Mask(int bit, bool is_double) { return uint64_t(is_double ? 3 : 1) << bit; }
};
