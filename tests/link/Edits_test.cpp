// Edits on their way out, their acknowledgement, messages, and the end of the program.
#include <future>

#include <gmock/gmock.h>

#include "engine/platform/Numbers.h"
#include "engine/platform/Preferences.h"
#include "link/LinkTest.h"
#include "link/StatEvent.h"
#include "wire/KApplyGeometry.h"
#include "wire/KSimpleCommand.h"

using namespace engine;
using peers::Json;
using peers::Peer;

namespace {

class Edits : public LinkTest {
protected:
    // Group 3 places definition 12; in it group 7 places 21, with a face.
    static peers::Model Nested(int support_flags, bool component)
    {
        peers::ModelWriter writer;
        writer.clear_values = {0, 0, 0, double(support_flags)};
        auto &top = writer.AddDefinition("top"), &outer = writer.AddDefinition("outer"),
             &inner = writer.AddDefinition("inner");
        inner.content.AddPolygon({{{0, 0, 0}, {1, 0, 0}, {0, 1, 0}}});
        outer.content.next_id = 7;
        outer.content.AddGroup(inner.id, peers::Placement());
        top.content.next_id = 3;
        peers::GroupLook look;
        look.component = component;
        top.content.AddGroup(outer.id, peers::Placement(), look);
        peers::Model model = writer.Finish();
        // The desktop's own numbers for the two definitions.
        for (auto& frame : model.frames)
            if (frame.record["cmd"] == "setentities") {
                const int id = frame.record["id"];
                frame.record["id"] = id == 1 ? 12 : id == 2 ? 21 : 0;
                if (id < 2) { // the entry behind the header names the definition placed
                    const double placed = id == 0 ? 12 : 21;
                    std::memcpy(frame.raw.data() + 16, &placed, 8);
                }
            } else if (frame.record["cmd"] == "start_update") {
                frame.record["v"] = {3, 7}; // opened
            }
        return model;
    }
    // What the desktop gets for one edit, up to its "feedback".
    std::string Sent(Peer& peer)
    {
        peer.Received();
        ExecuteOp::ExecuteOperations(
            ExecuteOp::GetNativeGroupTransform(),
            {KSimpleCommand::edit_reverse(), KApplyGeometry::Named("Reverse")});
        std::vector<Json> all;
        std::string text;
        peer.Wait({{"cmd", "never"}}, 0.1);
        for (const auto& frame : peer.Received())
            if (frame.record["cmd"] != "pos" && frame.record["cmd"] != "stat")
                text += frame.record.dump() + "\n";
        return text;
    }
    static Json Cancel(int id) { return {{"cmd", "cancelwait"}, {"id", id}}; }
    int Blinking()
    {
        int count = 0;
        for (auto child : Root().transform->Children())
            count += child->object->Get<ExecuteOp>() ? 1 : 0;
        return count;
    }
};

TEST_F(Edits, SayWhereTheyHappenAndWhatWasSelected)
{
    struct {
        int flags;
        bool component;
        int selected;
        std::string sent;
    } cases[] = {
        {2, false, 2,
         R"({"cmd":"edit_set_ctx","cdef_id":21,"client":0,"cgids":[0,3,12,7]})"
         "\n{\"cmd\":\"edit_pick\"}\n{\"cmd\":\"edit_pick\"}\n{\"cmd\":\"edit_save_old_selection\"}"
         "\n"},
        {2, true, 0,
         R"({"cmd":"edit_set_ctx","cdef_id":21,"client":0,"cgids":[12,7]})"
         "\n"},
        {1, false, 0, ""},
    };
    int id = 0;
    for (const auto& c : cases) {
        Peer peer;
        Connect(peer);
        ASSERT_TRUE(Load(peer, Nested(c.flags, c.component)));
        rooms.selected = c.selected;
        EXPECT_EQ(Sent(peer), c.sent +
                                  "{\"cmd\":\"edit_reverse\"}\n"
                                  "{\"cmd\":\"apply\",\"op_name\":\"Reverse\",\"selected\":0}\n"
                                  "{\"cmd\":\"feedback\",\"id\":" +
                                  std::to_string(++id) + "}\n");
    }
}

TEST_F(Edits, OfTheOldModelDoNotReachTheNextDesktop)
{
    Peer first, next;
    const int port = ParseInt(Settings::Get("port")).value();
    first.Connect("127.0.0.1", port);
    ASSERT_TRUE(Load(first, peers::MakeSquare()));
    LogLines log;
    next.Connect("127.0.0.1", port);
    next.Send({{{"cmd", "debug"}, {"name", "takes over"}}, {}});
    ASSERT_TRUE(FramesUntil([&] { return log.Has("takes over"); }));
    Sent(next);
    StatEvent::Ping("no edit");
    ASSERT_TRUE(Load(next, peers::MakeSquare()));
    ASSERT_TRUE(next.Wait({{"cmd", "stat"}, {"ev", "model group bytes"}}));
    std::vector<std::string> sent;
    for (const auto& frame : next.Received())
        sent.push_back(frame.record["cmd"] == "stat" ? frame.record["ev"] : frame.record["cmd"]);
    std::erase(sent, "fcache");
    ASSERT_GE(sent.size(), 2u);
    EXPECT_EQ(sent[0], "my_window");
    EXPECT_EQ(sent[1], "no edit"); // what isn't one is sent
    EXPECT_THAT(sent, testing::Not(testing::Contains("apply")));
}

TEST_F(Edits, BlinkUntilTheDesktopHasDoneThem)
{
    Peer peer;
    Connect(peer);
    ASSERT_TRUE(Load(peer, peers::MakeSquare()));
    auto wait = SceneLoader::Get<WaitAnimation>();
    for (int i = 0; i < 3; i++)
        Sent(peer);
    EXPECT_EQ(Blinking(), 3);
    EXPECT_TRUE(wait->IsShown());
    peer.Send({Cancel(2), {}});
    ASSERT_TRUE(FramesUntil([&] { return Blinking() < 3; }));
    EXPECT_EQ(Blinking(), 1);
    EXPECT_TRUE(wait->IsShown());

    // During an update the highest one counts, at its end.
    Sent(peer), Sent(peer);
    peer.SendModel(peers::MakeSquare(), "updatecomplete", {}, true);
    LogLines log;
    peer.Send({Cancel(4), {}});
    peer.Send({Cancel(3), {}});
    peer.Send({{{"cmd", "debug"}, {"name", "both are here"}}, {}});
    ASSERT_TRUE(FramesUntil([&] { return log.Has("both are here"); }));
    EXPECT_EQ(Blinking(), 3);
    peer.Continue();
    ASSERT_TRUE(FramesUntil([&] { return Blinking() < 3; }));
    EXPECT_EQ(Blinking(), 1);
    peer.Send({Cancel(5), {}});
    ASSERT_TRUE(FramesUntil([&] { return Blinking() == 0; }));
    EXPECT_FALSE(wait->IsShown());
}

TEST_F(Edits, BlinkNoLongerThanTheLinkLasts)
{
    for (const bool during_update : {false, true}) {
        Peer peer;
        Connect(peer);
        ASSERT_TRUE(Load(peer, peers::MakeSquare()));
        Sent(peer);
        EXPECT_EQ(Blinking(), 1);
        if (during_update) {
            peer.SendModel(peers::MakeSquare(), "updatecomplete", {}, true);
            ASSERT_TRUE(FramesUntil([&] { return Hub().model_is_updating == true; }));
        }
        peer.Close();
        EXPECT_TRUE(FramesUntil([&] { return Blinking() == 0; }));
        EXPECT_FALSE(SceneLoader::Get<WaitAnimation>()->IsShown());
    }
}

TEST_F(Edits, WithoutAConnectionAreRefusedWithAWord)
{
    Peer peer;
    Connect(peer);
    ASSERT_TRUE(Load(peer, peers::MakeSquare()));
    LogLines log;
    peer.Close();
    ASSERT_TRUE(FramesUntil([&] { return log.Has("Lost connection"); }));
    rooms.texts.clear();
    Sent(peer);
    Frames(2);
    EXPECT_EQ(rooms.texts, std::vector<std::string>{"No\nEdits"});
    EXPECT_EQ(Blinking(), 0);
}

struct KTestMove : KBase {
    std::string cmd = "edit_move";
    double distance = 0;
};
BOOST_DESCRIBE_STRUCT(KTestMove, (KBase), (cmd, distance))

TEST_F(Edits, WithANumberThatIsNoneAreRefusedWhole)
{
    Peer peer;
    Connect(peer);
    ASSERT_TRUE(Load(peer, peers::MakeSquare()));
    auto move = NewRecord<KTestMove>();
    move->distance = std::nan("");
    EXPECT_ANY_THROW(ExecuteOp::ExecuteOperations(
        ExecuteOp::GetNativeGroupTransform(),
        {KSimpleCommand::edit_reverse(), move, KApplyGeometry::Named("Move")}));
    EXPECT_EQ(Blinking(), 0);
    EXPECT_NE(Sent(peer).find("Reverse"), std::string::npos) << "the link lives on";
    EXPECT_FALSE(peer.Wait({{"op_name", "Move"}}, 0));
}

TEST_F(Edits, MessageBoxesOpenOneAtATimeAndNeverDuringAnUpdate)
{
    auto show = [](const char* title) {
        MessageBoxRequest box;
        box.title = title;
        NetworkConn::ShowMessageBox(box);
    };
    show("1");
    show("fails to open");
    show("2");
    show("2");
    Frames(10);
    show("1"); // is still open
    Frames(10);
    EXPECT_EQ(rooms.boxes, std::vector<std::string>{"1"});
    rooms.box_is_open = false;
    Frames(10);
    EXPECT_EQ(rooms.boxes, (std::vector<std::string>{"1", "fails to open", "2"}));

    rooms.box_is_open = false;
    Peer peer;
    Connect(peer);
    peer.SendModel(peers::MakeSquare(), "modelcomplete");
    ASSERT_TRUE(FramesUntil([&] { return Hub().model_is_updating == true; }));
    show("3");
    Frames(10);
    EXPECT_EQ(rooms.boxes.size(), 3u);
    peer.Continue();
    EXPECT_TRUE(FramesUntil([&] { return rooms.boxes.size() == 4; }));
}

TEST_F(Edits, ThePauseWaitsForTheSaveOfALocalModelOnly)
{
    Peer peer;
    Connect(peer);
    ASSERT_TRUE(Load(peer, peers::MakeSquare()));
    std::promise<void> go;
    std::atomic<bool> done = false;
    Content().bkgnd_thread->RWaitForSync([&] {
        go.get_future().wait();
        done = true;
    });
    Frame::on_pause(true); // the desktop keeps its model itself
    EXPECT_FALSE(done);
    go.set_value();
    Hub().SetStandaloneHandler(std::make_shared<LocalEngine>());
    Frame::on_pause(true);
    EXPECT_TRUE(done);
    Content().bkgnd_thread->RShutdown();
    Frame::on_pause(true); // ends with a dead geometry thread
}

TEST_F(Edits, ThePositionShowsHeadAndTrackedHands)
{
    Peer peer;
    Connect(peer);
    ASSERT_TRUE(Load(peer, peers::MakeSquare()));
    auto near = [](const std::vector<float>& values, std::vector<float> wanted) {
        ASSERT_EQ(values.size(), wanted.size());
        for (size_t i = 0; i < wanted.size(); i++)
            EXPECT_NEAR(values[i], wanted[i], 1e-3) << i;
    };
    auto last = [](const std::vector<float>& m, size_t block) {
        return std::vector<float>(m.begin() + 17 * block + 13, m.begin() + 17 * block + 17);
    };
    auto pos = LocalThreadConnection::BuildPosition();
    ASSERT_EQ(pos->m.size(), 34u);
    EXPECT_EQ(pos->m[0], 0);
    near(last(pos->m, 0), {19.685f, 19.685f, 64.961f, 1});
    EXPECT_EQ(pos->m[17], 1);
    near(last(pos->m, 1), {19.685f, 10.984f, 59.843f, 1});
    near(pos->v, {19.685f, 10.984f, 74.803f});

    auto right = SceneObject::Create("Right");
    UserHand hand;
    hand.transform = right->transform;
    hand.model = 2;
    hand.index = 1;
    hand.tracked = true;
    rooms.hands = {hand};
    pos = LocalThreadConnection::BuildPosition();
    ASSERT_EQ(pos->m.size(), 51u);
    EXPECT_EQ(pos->m[34], 4);
    EXPECT_EQ(pos->m[35], -1);

    rooms.hands = {};
    Root().transform->SetLocalScale(Vector3(0.3f));
    EXPECT_EQ(LocalThreadConnection::BuildPosition()->m.size(), 17u) << "too small for a body";
}

} // namespace
