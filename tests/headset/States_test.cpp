// The headset is put aside, taken up again, lost and found, while somebody works.

#include "headset/HeadsetTest.h"

using namespace engine;

namespace {

class States : public HeadsetTest {
protected:
    States()
    {
        Load(peers::MakeBox());
        Take("T_Pencil");
    }
    void BeginALine() // and leave it unfinished, with the trigger held
    {
        Tip({0.005, 0.003, -0.004});
        Trigger(true);
        Tip({-0.503, 0.002, 0.001});
        Frames(60);
        EXPECT_TRUE(FindText(LENGTH));
    }
    void ExpectNothingSent()
    {
        Tip({0.3, 0.5, -0.3}); // a press that counted anew would end in a line
        Trigger(false);
        Frames(60);
        EXPECT_FALSE(FindText(LENGTH));
        for (const auto& frame : peer.Received()) {
            const std::string cmd = frame.record.at("cmd");
            EXPECT_FALSE(cmd.starts_with("edit_") || cmd == "apply") << frame.record;
        }
    }
    static constexpr const char* LENGTH = "500 mm";
};

} // namespace

TEST_F(States, TheHeadsetComesBackToAModelThatHasChanged)
{
    Say({{"head", {{"at", {0.5, 1.6, 3}}}}});
    auto above_the_box = [](const Image& eye) { // as it was at first
        const uint8_t* pixel = &eye.pixels.at(4 * (250 * eye.width + 260));
        return std::vector(pixel, pixel + 4);
    };
    const auto before = above_the_box(Look("before")[0]);
    BeginALine();
    Say({{"state", "idle"}});
    Frames(10);
    ExpectNothingSent();
    const size_t drawn = Reported("frame").size();
    peer.SendModel(peers::MakeBox(2), {}, {}, true);
    peer.Flush();
    Frames(60);
    EXPECT_EQ(Reported("frame").size(), drawn) << "no frame of a session that has stopped";

    Say({{"state", "focused"}});
    Frames(10);
    for (const char* what : {"session", "instance"}) {
        Say({{"lose", what}, {"present", false}});
        Frames(6 * 72);
        Say({{"present", true}, {"save", NameFor(what)}, {"render", true}});
        Frames(5 * 72 + 10);
        const auto first = above_the_box(Saved(what, "left"));
        EXPECT_NE(first, before);
        EXPECT_EQ(first, above_the_box(Look("later")[0]));
    }
    EXPECT_EQ(Logged("The headset is lost").size(), 2u);
}

TEST_F(States, BehindTheHeadsetsOwnMenuNothingIsDrawnOrBegun)
{
    BeginALine();
    Say({{"state", "visible"}, {"render", true}});
    Frames(30);
    EXPECT_FALSE(FindText(LENGTH));
    EXPECT_EQ(Reported("frame").back()["layers"], 1) << "the person still sees the model";
    Say({{"state", "focused"}});
    Frames(60);
    ExpectNothingSent();
}

TEST_F(States, TheRoomTurnsAndNoLineIsDrawnAcrossIt)
{
    BeginALine();
    Say({{"recenter", {{"at", {2, 0, 0}}, {"turn", {90, 0}}}}});
    Frames(60);
    ExpectNothingSent();
}
