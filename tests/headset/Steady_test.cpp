#include "headset/HeadsetTest.h"

class Steady : public HeadsetTest {};

TEST_F(Steady, FramesMakeNothing)
{
    Load(peers::MakeTown());
    Frames(6 * 72); // what only the load needed has gone by then
    auto count = [&] { return stage.Do(R"({"do":"counters"})"); };
    const auto before = count();
    Frames(1000);
    const auto after = count();
    EXPECT_EQ(after.At("created").Int(), 0);
    for (const char* what : {"objects", "textures", "buffers", "meshes", "materials"})
        EXPECT_EQ(after.At("live").At(what).Int(), before.At("live").At(what).Int()) << what;
}
