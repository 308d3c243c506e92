#pragma once
// A person who meets others in the cloud: a program of their own, whose desktop there is played by
// the cloud. They have hands like any HandTest.
//
//     peers::Cloud cloud;
//     Person anna(cloud), ben(cloud);
//     anna.Join();
//     ben.Join();
//     EXPECT_TRUE(Together({&anna, &ben}, [&] { return ben.Sees(anna); }));

#include "engine/KeepPicture.h"
#include "engine/TestFolder.h"
#include "peers/Cloud.h"
#include "stage/HandTest.h"

class Person : public HandTest {
public:
    explicit Person(peers::Cloud& cloud, std::vector<std::string> arguments = {})
        : HandTest(With(cloud, std::move(arguments))), cloud(cloud)
    {
    }
    using HandTest::Click, HandTest::Drag, HandTest::Frames, HandTest::FramesUntil, HandTest::Hand,
        HandTest::Hint, HandTest::InTree, HandTest::LEFT, HandTest::Load, HandTest::Logged,
        HandTest::Menu, HandTest::PlaceOf, HandTest::Place, HandTest::RIGHT, HandTest::Take,
        HandTest::Tip, HandTest::Trigger, HandTest::FindText, HandTest::Below, HandTest::Live;
    using HandTest::peer, HandTest::stage; // `peer`: a desktop with a cable

    // ── The cloud ──
    void Join() // the session, and waits for its model
    {
        peer.Send({{{"cmd", "load_remote_model"}, {"name", "multiedit:123 456 789"}}, {}});
        Arrive();
    }
    void JoinByHand() // the last session once more
    {
        HoldCommand("Main Menu");
        Hand({{"primary", false}});
        Frames(5);
        Press("Collaborate");
        Press("Go");
        Arrive();
    }
    void Arrive() // there, and at the model
    {
        const auto joined = Comes({{"text", {{"cmd", "multiedit"}}}});
        ASSERT_TRUE(joined) << "nobody joined";
        id = (*joined)["to"];
        flags = (*joined)["text"]["flags"];
        EXPECT_TRUE(Gets({{"cmd", "stat"}, {"ev", "model group bytes"}}));
    }
    static constexpr int HEARD = 10, MUTED = 11; // flags
    void Speak()                                 // whom a desktop has sent here is muted at first
    {
        SwitchMute();
        EXPECT_TRUE(Comes({{"text", {{"cmd", "rename_player"}, {"flags", HEARD}}}}));
    }
    void SwitchMute()
    {
        EXPECT_TRUE(FramesUntil([&] { return !FindText("You are muted"); })); // the sign has gone
        Take("T_Pencil");
        Tip({-0.4, 1, 0.1}); // clear of dialogs
        Menu();
        Press("mute");
    }
    void Press(const std::string& words)
    {
        const auto place = FindText(words);
        ASSERT_TRUE(place) << words;
        Tip(*place);
        Click();
    }
    // No faster than a clock: for what grows old while a slow line still carries the rest.
    template <class Holds>
    bool SlowFramesUntil(Holds holds, double dt = 1 / 72.0)
    {
        const auto end = std::chrono::steady_clock::now() + PATIENCE;
        for (Frames(1, dt); !holds(); Frames(1, dt)) {
            if (std::chrono::steady_clock::now() > end)
                return false;
            std::this_thread::sleep_for(std::chrono::duration<double>(dt));
        }
        return true;
    }
    // What the cloud's command "wait" finds, while frames run here; none: it never comes.
    std::optional<Json> Comes(Json what)
    {
        std::optional<Json> found;
        FramesUntil([&] { return bool(found = Came(what)); });
        return found;
    }
    std::optional<Json> Came(Json what) // until now
    {
        what.update({{"do", "wait"}, {"within", 0}});
        return Try(what);
    }
    void Tell(const Json& text) { cloud.Do({{"do", "text"}, {"to", id}, {"text", text}}); }

    // ── The desktop in the cloud ──
    Json Desktop(const Json& line)
    {
        return cloud.Do({{"do", "desktop"}, {"to", id}, {"line", line}});
    }
    std::optional<Json> Gets(const Json& fields) // the next such record
    {
        std::optional<Json> found;
        FramesUntil([&] { return bool(found = Got(fields)); });
        return found;
    }
    std::optional<Json> Got(const Json& fields) // until now
    {
        return Try({{"do", "desktop"},
                    {"to", id},
                    {"line", {{"do", "wait"}, {"record", fields}, {"within", 0}}}});
    }

    // ── The others ──
    // Calls for each thing that shows of that person.
    void SeeGhosts(int other, const std::function<void(const engine::JsonValue&)>& see,
                   const std::string& list = "Player ")
    {
        InTree(R"({"do":"tree"})", [&](const engine::JsonValue& object) {
            if (object.At("name").Text() == list + std::to_string(other))
                for (const auto& ghost : object.At("children").List())
                    if (ghost.At("shown").Bool())
                        see(ghost);
        });
    }
    int CountGhosts(int other, const std::string& list = "Player ")
    {
        int count = 0;
        SeeGhosts(other, [&](const engine::JsonValue&) { ++count; }, list);
        return count;
    }
    std::optional<Place> HeadOf(int other)
    {
        std::optional<Place> head;
        SeeGhosts(other, [&](const engine::JsonValue& ghost) {
            if (!head)
                head = PlaceOf(ghost);
        });
        return head;
    }
    bool SeesHeadAt(int other, const Place& place, double within = 0.001)
    {
        const auto head = HeadOf(other);
        double distance = 1;
        if (head)
            distance =
                std::hypot((*head)[0] - place[0], (*head)[1] - place[1], (*head)[2] - place[2]);
        return distance < within;
    }

    void Stand(const Place& eyes, const Place& rotation)
    {
        stage.Do(Json{{"do", "head"}, {"position", eyes}, {"rotation", rotation}, {"tracked", true}}
                     .dump());
    }
    engine::Image Look(const std::string& name, const Place& from, const Place& rotation = {})
    {
        const auto file = folder.path / "seen.png";
        stage.Do(Json{{"do", "picture"},
                      {"file", file.string()},
                      {"size", {960, 720}},
                      {"from", {{"position", from}, {"rotation", rotation}}}}
                     .dump());
        const auto picture = engine::DecodeImage(engine::ReadFile(file)).value();
        KeepPicture(picture, name);
        return picture;
    }
    static size_t DifferingPixels(const engine::Image& a, const engine::Image& b)
    {
        constexpr int VISIBLY = 60;
        size_t differing = 0;
        for (size_t i = 0; i + 3 < a.pixels.size(); i += 4) {
            int distance = 0;
            for (size_t channel = 0; channel < 3; ++channel)
                distance += std::abs(int(a.pixels[i + channel]) - int(b.pixels[i + channel]));
            differing += distance > VISIBLY;
        }
        return differing;
    }

    peers::Cloud& cloud;
    int id = 0;     // by which the others know this one
    int flags = -1; // with which they came

private:
    TestFolder folder;
    void TestBody() override {}
    static std::vector<std::string> With(const peers::Cloud& cloud,
                                         std::vector<std::string> arguments)
    {
        const std::string port = std::to_string(cloud.Port());
        arguments.insert(arguments.end(),
                         {"--set", "unity_multiedit_server=" + cloud.Address("/multiedit/f1"),
                          "--set", "cloud_base_url=http://127.0.0.1:" + port});
        return arguments;
    }
    std::optional<Json> Try(const Json& line)
    {
        try {
            return cloud.Do(line);
        } catch (const std::runtime_error&) {
            return {}; // nothing such came
        }
    }
};

// Lets time pass for all of them until it holds; false: it never does.
template <class Holds>
bool Together(std::initializer_list<Person*> people, Holds holds)
{
    const auto end = std::chrono::steady_clock::now() + PATIENCE;
    while (!holds()) {
        if (std::chrono::steady_clock::now() > end)
            return false;
        for (Person* person : people)
            person->Frames(1);
    }
    return true;
}
inline void Together(std::initializer_list<Person*> people, int frames)
{
    for (int i = 0; i < frames; ++i)
        for (Person* person : people)
            person->Frames(1);
}
