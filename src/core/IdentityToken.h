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
        static constinit std::atomic<uint64_t> last = 0;
        IdentityToken token;
        token.number = ++last;
        return token;
    }
    explicit operator bool() const { return number != 0; }
    auto operator<=>(const IdentityToken&) const = default;

private:
    uint64_t number = 0;
};
