// A hand picks a picture among the desktop's files.

#include "stage/HandTest.h"

namespace {

struct FileBrowser : HandTest {
    FileBrowser() : HandTest({"--set", "toys=browser"}) {}

    // The path of the next list that the headset asks for.
    std::string Asked()
    {
        std::optional<peers::Frame> request;
        EXPECT_TRUE(FramesUntil(
            [&] { return (request = peer.Wait({{"cmd", "list_files"}}, 0)).has_value(); }));
        return request ? std::string(request->record.at("path")) : "nothing";
    }
    void Answer(const Json& history, const Json& names)
    {
        peer.Send({{{"cmd", "list_files"}, {"history", history}, {"names", names}}, {}});
        peer.Flush();
        Frames(20);
    }
    void Press(const std::string& words)
    {
        const auto place = FindText(words);
        ASSERT_TRUE(place) << words;
        Tip(*place);
        Click();
        Frames(5);
    }
};

} // namespace

TEST_F(FileBrowser, GoesThroughFoldersToAPicture)
{
    Load(peers::MakeBox());
    EXPECT_EQ(Asked(), "");
    const Json here{"c", "C:/pics", "pics"};
    Answer(here, {"d", "C:/pics/a", "<b>a</b>", "", "C:/pics/b.png", "b.png", "a rest"});
    Press("<b>a</b>");
    EXPECT_EQ(Asked(), "C:/pics/a");
    Answer(here, {"", "C:/pics/a/c.png", "c.png"});
    EXPECT_FALSE(FindText("b.png"));
    Press("c.png");
    EXPECT_EQ(Logged("toy browser"), std::vector<std::string>{"toy browser: C:/pics/a/c.png"});
    EXPECT_FALSE(FindText("sunny sky"));
}
