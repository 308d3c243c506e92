#pragma once
// How much formulas may do in one go: in one click, and in each frame of its play. Texts that
// double a few dozen times would else fill the memory, and millions of arguments stop the picture.
// Main thread.

#include <string>
#include <string_view>

namespace formula_work {

void Begin();                  // a click, or a frame
bool TrySpend(size_t letters); // false: that is too much
void Spend(size_t letters);    // Parser::AnimationError when it is too much
void SpendOnArgument();        // of a function or an operator, when it is read; likewise

// A text that grows.
class Letters {
public:
    void Add(std::u16string_view more)
    {
        Spend(more.size());
        text += more;
    }
    std::u16string text;
};

} // namespace formula_work
