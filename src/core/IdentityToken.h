#pragma once
// Tells whether something is still the same selection, tree or menu. An address can't: it is soon
// used again.

#include <atomic>
#include <compare>
#include <cstdint>

class IdentityToken {
public:
    IdentityToken() = default; // none: equal to no token that New has made
    static IdentityToken New() // any thread
    {
        // Several threads make a million faces at once. Each takes many numbers at a time, or they
        // would wait for each other.
        constexpr uint64_t AT_ONCE = 1024;
        static constinit std::atomic<uint64_t> taken = 0;
        static constinit thread_local uint64_t last = 0;
        if (last % AT_ONCE == 0)
            last = taken.fetch_add(AT_ONCE);
        IdentityToken token;
        token.number = ++last;
        return token;
    }
    explicit operator bool() const { return number != 0; }
    auto operator<=>(const IdentityToken&) const = default;

private:
    uint64_t number = 0;
};
