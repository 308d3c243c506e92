// Linked into every test program: its end is that of the real program, so that whatever goes wrong
// there shows in a test.
#include <gtest/gtest.h>

#include "engine/frame/Drive.h"

namespace {

class EndOfProgram : public testing::Environment {
    void TearDown() override
    {
        engine::inner::EndProgram();
        engine::inner::FreeAll();
    }
};
[[maybe_unused]] const auto* ADDED = testing::AddGlobalTestEnvironment(new EndOfProgram);

} // namespace
