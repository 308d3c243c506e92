/*
 * Checks that a lookup by path reaches a switched-off child, tolerates stray slashes and throws
 * when nothing matches.
 */
#include "core/ObjectHelpers.h"

#include "core/RunTest.h"

using namespace engine;

class ObjectHelpers : public RunTest {};

TEST_F(ObjectHelpers, FindsInactiveObjectsByPath)
{
    SceneObject::Create("B", SceneObject::Create("A")->transform)->SetActive(false);
    EXPECT_EQ(FindPossiblyInactive("/A//B/")->name, "B");
    EXPECT_THROW(FindPossiblyInactive("A/C"), std::runtime_error);
}
