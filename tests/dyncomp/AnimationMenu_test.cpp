// What the tool's menu offers for a group, and what that sends.

#include "dyncomp/AnimationTest.h"

using peers::Block;

namespace {

// Reads the tool's menu as plain lines and chooses from it by text, to check what is offered for a
// block and which commands a choice sends. Lines must come before Choose, because it holds the
// hand so that it points at the block, and Choose asks for the menu of whatever that hand points
// at. The first test loads one block per case and compares whole menus; the second loads a single
// animated block and compares the edits sent.
class AnimationMenu : public AnimationTest {
protected:
    // Points at the block, and reads the menu: "•" marks bullets, "-" greyed lines.
    std::vector<std::string> Lines()
    {
        Hold({0.1, 0.5, 0.5}, 5);
        std::vector<std::string> lines;
        // An item without a callback is one that can't be chosen, and this is what the "- " stands
        // for. Separators are left out, so the expected lists needn't name them.
        for (const PopupMenuItem& item : tool->ToolMenuCommands(Hand()))
            if (!item.IsSeparator())
                lines.push_back(std::string(item.on_click ? "" : "- ") + item.text +
                                (item.checkbox == PopupMenuItem::ECheckbox::Bullet ? " •" : ""));
        return lines;
    }
    // The text must be that of a line that isn't greyed, since its callback is called unasked. If
    // no item has the text, nothing happens here, and the caller notices by the missing edit.
    void Choose(const std::string& text)
    {
        for (const PopupMenuItem& item : tool->ToolMenuCommands(Hand()))
            if (item.text == text)
                item.on_click(0);
    }
    const std::string RESET = "reset all original positions", SLOW = "slow speed (1 second)",
                      NORMAL = "normal speed (½ seconds)", FAST = "fast speed (¼ second)";
};

} // namespace

TEST_F(AnimationMenu, TellsWhatTheGroupHas)
{
    auto moving = [](std::array<double, 3> speed) {
        peers::Animation animation{0, 0, 1};
        animation.speed = speed;
        return Block{.at = {0, 2, 0}, .animation = animation};
    };
    // A speed of 0 counts as the normal half second. The third block has the fast speed, but its
    // easing of 20 and 80 isn't that of the menu's choice, so the bullet goes to the line with its
    // own values. The last block stands at x = 5, beside the laser, so just the reset is left to
    // choose.
    const struct {
        Block block;
        std::vector<std::string> lines;
    } cases[] = {{moving({1, 0, 100}),
                  {RESET, "edit animation...", "remove animation", NORMAL, SLOW + " •", FAST,
                   "- 1.00s / easein 0 / easeout 100"}},
                 {moving({0, 0, 100}),
                  {RESET, "edit animation...", "remove animation", NORMAL + " •", SLOW, FAST,
                   "- 0.50s / easein 0 / easeout 100"}},
                 {moving({0.25, 20, 80}),
                  {RESET, "edit animation...", "remove animation", NORMAL, SLOW, FAST,
                   "- 0.25s / easein 20 / easeout 80 •"}},
                 {{.at = {0, 2, 0}, .attrs = {"onclick", "alert(1)"}},
                  {RESET, "add animation...", "- remove animation", "- " + NORMAL + " •",
                   "- " + SLOW, "- " + FAST}},
                 {{.at = {0, 2, 0}, .attrs = {"onclick", "alert(1)"}, .locked = true},
                  {RESET, "- locked instance", "- remove animation", "- " + NORMAL, "- " + SLOW,
                   "- " + FAST}},
                 {{.at = {5, 2, 0}},
                  {RESET, "- edit animation...", "- remove animation", "- " + NORMAL, "- " + SLOW,
                   "- " + FAST}}};
    for (const auto& one : cases) {
        Load(peers::MakeBlocks({one.block}));
        EXPECT_EQ(Lines(), one.lines);
    }
}

TEST_F(AnimationMenu, ChangesAndRemovesAnimations)
{
    Load(peers::MakeBlocks({{.at = {0, 2, 0}, .animation = peers::Animation{0, 0, 1}}}));
    // Called to point the hand at the block; the lines themselves aren't needed.
    Lines();
    const struct {
        std::string line;
        const char* step;
        int mask;
        double speed, easeout;
    } cases[] = {{FAST, "Set Animation speed", 2, 0.25, 100},
                 {"remove animation", "Remove Animation", 4, 0, 0}};
    for (const auto& one : cases) {
        Choose(one.line);
        const auto edit = Edit();
        // Ends the test if a command is missing, since both are read by index below: the change
        // itself, then the one that names the step.
        ASSERT_EQ(edit.size(), 2u);
        // Find counts blocks from group 41, so this is the first block. Removing sends zeros for
        // speed and easing.
        EXPECT_EQ(edit[0], (peers::Json{{"cmd", "edit_set_animation"},
                                        {"group_id", 41},
                                        {"mask", one.mask},
                                        {"varindex", 0},
                                        {"amount", 0},
                                        {"speed", one.speed},
                                        {"easein", 0},
                                        {"easeout", one.easeout}}));
        EXPECT_EQ(edit[1]["op_name"], one.step);
    }
}
