/*
 * Follows registry values from the write to the saved file, with RunPosted standing for the
 * passing of a frame. Direct writes can be read at once and are saved at the next run, while lazy
 * ones wait until no new write has come for a while. Pausing or quitting saves both kinds
 * immediately.
 */
#include "core/MessageBox.h"

#include "core/RunTest.h"
#include "engine/frame/Frame.h"

using namespace engine;

namespace {

class MessageBoxTest : public RunTest {
protected:
    // Saves are seen by the file that they leave.
    bool TakeSaved() { return std::filesystem::remove(DataFolder() / "preferences.json"); }

    // As the next start of the program finds it.
    static std::optional<std::string> AfterRestart(std::string_view key)
    {
        Preferences::Reload();
        return MessageBox::ReadRegistry(key);
    }
};

} // namespace

TEST_F(MessageBoxTest, TellsMissingFromEmpty)
{
    EXPECT_EQ(MessageBox::ReadRegistry("unity_a"), std::nullopt);
    EXPECT_EQ(MessageBox::ReadRegistry("unity_a", "otherwise"), "otherwise");
    MessageBox::WriteRegistry("unity_a", "");
    EXPECT_EQ(MessageBox::ReadRegistry("unity_a", "otherwise"), "");
}

TEST_F(MessageBoxTest, WritesOfOneFrameAreSavedOnce)
{
    for (const char* key : {"unity_a", "unity_b", "unity_c"})
        MessageBox::WriteRegistry(key, "1");
    // TakeSaved also removes the file, so each call tells whether there was a save since the last
    // one.
    EXPECT_FALSE(TakeSaved());
    RunPosted();
    EXPECT_TRUE(TakeSaved());
    RunPosted();
    EXPECT_FALSE(TakeSaved());
}

TEST_F(MessageBoxTest, LazyWritesWaitUntilTheyStop)
{
    for (int frame = 0; frame < 100; ++frame) {
        MessageBox::WriteRegistryLazy("unity_x", std::to_string(frame));
        // No run after the last write, so that the loop below counts from it.
        if (frame < 99)
            RunPosted();
    }
    for (int run = 1; run <= 20; ++run) {
        RunPosted();
        ASSERT_EQ(MessageBox::ReadRegistry("unity_x"), std::nullopt) << run;
    }
    // Run 21 after the last write makes the value readable, and run 22 saves it.
    RunPosted();
    EXPECT_EQ(MessageBox::ReadRegistry("unity_x"), "99");
    EXPECT_FALSE(TakeSaved());
    RunPosted();
    EXPECT_TRUE(TakeSaved());
}

TEST_F(MessageBoxTest, LatestWriteWinsWhetherLazyOrNot)
{
    MessageBox::WriteRegistryLazy("unity_a", "old");
    MessageBox::WriteRegistry("unity_a", "new");
    // 30 runs are more than the 21 that a lazy write waits, so the old value would have shown up
    // by now.
    for (int run = 0; run < 30; ++run)
        RunPosted();
    EXPECT_EQ(MessageBox::ReadRegistry("unity_a"), "new");

    MessageBox::WriteRegistryLazy("unity_a", "dropped"); // its count ends after one run
    RunPosted();
    MessageBox::WriteRegistry("unity_a", "direct");
    MessageBox::WriteRegistryLazy("unity_a", "lazy");
    for (int run = 0; run < 20; ++run)
        RunPosted();
    // Had the dropped write's count gone on, it would have been one run ahead and "lazy" would
    // already be here.
    EXPECT_EQ(MessageBox::ReadRegistry("unity_a"), "direct") << "one count, not two";
    RunPosted();
    EXPECT_EQ(MessageBox::ReadRegistry("unity_a"), "lazy");
}

TEST_F(MessageBoxTest, NothingIsLostAtPauseOrEnd)
{
    MessageBox::WriteRegistryLazy("unity_a", "lazy");
    MessageBox::WriteRegistry("unity_b", "direct");
    Frame::on_pause(true);
    // Reads after a reload, so the value must come from what was saved and not from memory.
    EXPECT_EQ(AfterRestart("unity_a"), "lazy");
    EXPECT_EQ(AfterRestart("unity_b"), "direct");

    MessageBox::WriteRegistryLazy("unity_a", "later");
    Frame::on_quit();
    EXPECT_EQ(AfterRestart("unity_a"), "later");
}
