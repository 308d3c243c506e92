// People in one session, each with a program and a desktop of their own.

#include <cstring>

#include "engine/TestFolder.h"
#include "engine/audio/Wav.h"
#include "stage/SessionsTest.h"

namespace {

using peers::Json;

constexpr double L = 39.37007874015748; // inches in a metre

std::vector<float> Floats(const std::string& hex)
{
    const peers::Bytes bytes = peers::FromHex(hex);
    std::vector<float> floats(bytes.size() / sizeof(float));
    std::memcpy(floats.data(), bytes.data(), floats.size() * sizeof(float));
    return floats;
}

// A packet of another person's headset, as the cloud passes it on.
struct Packet {
    int32_t sender = 0, length = 32;
    float scale = 1, kind = 0, x = 0, turn = 0;
    size_t cut = 0; // bytes that are missing at the end
    int heads = 1;
};
Json HeadsetAt(const Packet& packet)
{
    std::vector<uint8_t> bytes;
    auto add = [&bytes](auto value) {
        const auto* from = reinterpret_cast<const uint8_t*>(&value);
        bytes.insert(bytes.end(), from, from + sizeof value);
    };
    add(packet.sender);
    add(packet.length);
    add(packet.scale);
    for (int head = 0; head < packet.heads; ++head)
        for (const float value : {packet.kind, packet.x, 1.6f, 1.0f, 0.0f, packet.turn, 0.0f})
            add(value);
    bytes.resize(bytes.size() - packet.cut);
    return {{"do", "send"},
            {"record", {{"rawlength", bytes.size()}}},
            {"raw", {{"hex", peers::ToHex(bytes)}}}};
}

// How often something sounded after a silence.
int Rings(const std::string& file)
{
    constexpr size_t SILENCE = 12000; // samples
    constexpr float LOUD = 0.02f;
    const auto samples = engine::inner::ReadWav(engine::ReadFile(file)).samples;
    int rings = 0;
    size_t last = 0;
    for (size_t i = 0; i < samples.size(); ++i)
        if (std::abs(samples[i]) > LOUD) {
            rings += rings == 0 || i - last > SILENCE;
            last = i;
        }
    return rings;
}

std::vector<double> ColorOfHead(Person& who, int other) // of 255
{
    std::vector<double> color;
    who.SeeGhosts(other, [&](const engine::JsonValue& ghost) {
        Person::Below(ghost, [&](const engine::JsonValue& part) {
            if (part.At("name").Text() != "Head" || !color.empty())
                return;
            for (const auto& component : part.At("components").List())
                if (const auto* shown = component.Find("color"))
                    for (const auto& channel : shown->List())
                        color.push_back(channel.Number() * 255);
        });
    });
    return color;
}

constexpr int GUEST = 7;
Json GuestAt(float x)
{
    return HeadsetAt({.sender = GUEST, .x = x});
}
// Somebody whom only the script moves.
void Announce(Person& to)
{
    to.Tell({{"cmd", "connected"}, {"id", GUEST}, {"v", "Guest"}, {"count", 0}, {"flags", 0}});
    ASSERT_TRUE(to.FramesUntil([&] {
        to.Desktop(GuestAt(1)); // dropped until the guest is announced
        return to.SeesHeadAt(GUEST, {1, 1.6, 1});
    }));
    to.Frames(20);
}

} // namespace

TEST(Sessions, BeginWithANameAndTellWhereOneStands)
{
    peers::Cloud cloud;
    Person anna(cloud);
    anna.peer.Send({{{"cmd", "load_remote_model"}, {"name", "multiedit:123 456 789"}}, {}});
    const auto socket = anna.Comes({{"path", "/multiedit/f1?uid="}});
    ASSERT_TRUE(socket);
    EXPECT_TRUE((*socket)["path"].get<std::string>().ends_with("&rws=1"));
    const auto joins = anna.Comes({{"text", Json::object()}});
    ASSERT_TRUE(joins);
    EXPECT_EQ((*joins)["text"], Json::parse(R"({"cmd":"multiedit","hash":"123456789",
        "user_name":"Headset","color":7887024,"flags":11,"param":[],"reloading":0})"));
    EXPECT_TRUE(anna.FindText("You are muted")) << "any machine nearby may have sent her here";
    anna.id = (*joins)["to"];
    ASSERT_TRUE(anna.Gets({{"cmd", "stat"}, {"ev", "model group bytes"}}));

    anna.Stand({1, 1.6, 2}, {0, 90, 0});
    std::vector<float> told;
    const bool arrived = anna.FramesUntil([&] {
        if (const auto position = anna.Got({{"rawlength", 36}}))
            told = Floats((*position)["raw"]);
        return told.size() == 9 && told[3] == 1;
    });
    ASSERT_TRUE(arrived);
    uint32_t header;
    std::memcpy(&header, told.data(), sizeof header);
    EXPECT_EQ(header, 32u);
    const std::vector<float> expected{1, 0, 1, 1.6f, 2, 0, 90, 0};
    for (size_t i = 0; i < expected.size(); ++i)
        EXPECT_NEAR(told[i + 1], expected[i], i < 5 ? 1e-6 : 0.01) << i;
}

TEST(Sessions, ShowWhatTheOtherDraws)
{
    peers::Cloud cloud;
    Person anna(cloud), ben(cloud);
    anna.Join();
    ben.Join();
    // Who comes into a model stands where it wants them, wherever their head was before.
    ASSERT_TRUE(Together({&anna, &ben}, [&] { return ben.SeesHeadAt(anna.id, {0, 1.6, 0}); }));
    anna.Stand({1, 1.6, 2}, {0, 90, 0});
    ASSERT_TRUE(Together({&anna, &ben}, [&] { return ben.SeesHeadAt(anna.id, {1, 1.6, 2}); }));
    ben.Look("who-it-is", {3.2, 1.5, 0.6}, {5, -55, 0});

    const Person::Place before_the_line{-0.25, 0.3, -1.5};
    anna.Take("T_Pencil");
    anna.Tip({0.005, 0.003, -0.004});
    Together({&anna, &ben}, 30);
    const auto before = ben.Look("not-drawn-yet", before_the_line);
    anna.Trigger(true);
    anna.Tip({-0.503, 0.002, 0.001});
    Together({&anna, &ben}, 80);
    EXPECT_GT(Person::DifferingPixels(before, ben.Look("a-line-being-drawn", before_the_line)),
              200u);

    anna.Trigger(false);
    const auto edge = anna.Gets({{"cmd", "edit_add_edge"}});
    ASSERT_TRUE(edge);
    const Json& end = (*edge)["record"]["v2"];
    EXPECT_NEAR(end[0].get<double>(), -L / 2, 1e-9);
    EXPECT_NEAR(end[1].get<double>(), 0, 1e-9);
    Together({&anna, &ben}, 30);
    EXPECT_FALSE(ben.Got({{"cmd", "edit_add_edge"}})) << "the line would be there twice";

    cloud.Do({{"do", "desktop"},
              {"line",
               {{"do", "model"},
                {"name", "box"},
                {"update", true},
                {"edges", {{0, 0, 0, -0.5, 0, 0}}}}}});
    anna.Tip({0.3, 1.2, -0.4});
    ben.Take("T_Pencil");
    ben.Tip({-0.495, 0.003, -0.004});
    EXPECT_TRUE(ben.FramesUntil([&] { return ben.Hint() == "line from vertex"; }));
}

TEST(Sessions, ShowNothingOfAHandThatLeftWhileOneReadAMenu)
{
    peers::Cloud cloud;
    Person anna(cloud), ben(cloud);
    anna.Join();
    ben.Join();
    const auto sees = [&](int things) {
        return Together({&anna, &ben}, [&] { return ben.CountGhosts(anna.id) == things; });
    };
    ASSERT_TRUE(sees(1));
    anna.Tip({0.3, 1.2, 0.4});
    ben.Tip({-0.3, 1.2, 0.4});
    ASSERT_TRUE(sees(3)); // her controller, too, and the ring on it
    ben.Menu();
    anna.Hand({{"tracked", false}});
    ASSERT_TRUE(sees(1));
    ben.Tip({-0.8, 1.2, 0.4}); // beside the menu, which closes
    ben.Menu();
    Together({&anna, &ben}, 30);
    EXPECT_EQ(ben.CountGhosts(anna.id), 1);
}

TEST(Sessions, ShowWhatTheOtherHasSelected)
{
    peers::Cloud cloud;
    Person anna(cloud), ben(cloud);
    anna.Join();
    ben.Join();
    anna.Take("T_Pencil"); // some tools hide it
    anna.Desktop({{"do", "send"}, {"record", {{"cmd", "selection"}, {"id_list", {22}}}}});
    constexpr const char* SELECTION = "Player Selection ";
    const auto sees = [&](Person& who) { return who.CountGhosts(anna.id, SELECTION) > 0; };
    ASSERT_TRUE(Together({&anna, &ben}, [&] { return sees(ben); }));
    Together({&anna, &ben}, 400); // a hundred packets
    EXPECT_TRUE(sees(ben));
    Person late(cloud);
    late.Join();
    EXPECT_TRUE(Together({&anna, &ben, &late}, [&] { return sees(late); }));
}

TEST(Sessions, LetOthersGlideAndGoWhenTheyFallSilent)
{
    TestFolder folder;
    const std::string heard = (folder.path / "heard.wav").string();
    peers::Cloud cloud;
    Person anna(cloud, {"--set", "loudspeaker=" + heard});
    anna.Join();
    EXPECT_EQ(Rings(heard), 0);
    Announce(anna);
    EXPECT_EQ(Rings(heard), 1);
    const std::vector<double> color = ColorOfHead(anna, GUEST);
    ASSERT_EQ(color.size(), 4u);
    EXPECT_NEAR(color[0], 176, 0.6);
    EXPECT_NEAR(color[1], 88, 0.6);
    EXPECT_NEAR(color[2], 128, 0.6);

    anna.Desktop(GuestAt(2));
    constexpr double FRAME = 0.025;
    auto way = [&] { return anna.HeadOf(GUEST).value_or(Person::Place{})[0] - 1; };
    for (const double share : {0.25, 0.5, 0.75, 1.0, 1.0}) {
        ASSERT_TRUE(anna.SlowFramesUntil([&] { return way() != 0; }, FRAME)); // it has come
        EXPECT_NEAR(way(), share, 0.001);
    }

    anna.Frames(4 * 72);
    EXPECT_EQ(anna.CountGhosts(GUEST), 1);
    anna.Frames(72 + 10);
    EXPECT_EQ(anna.CountGhosts(GUEST), 0);
    anna.Desktop(GuestAt(1));
    ASSERT_TRUE(anna.FramesUntil([&] { return anna.SeesHeadAt(GUEST, {1, 1.6, 1}); }));
    anna.Frames(20);
    EXPECT_EQ(Rings(heard), 2);
}

TEST(Sessions, GiveNobodyMoreThanTwoHeads)
{
    constexpr int HEADS = 1000, HEAD = 28, SCALE = 4; // bytes
    peers::Cloud cloud;
    Person anna(cloud);
    anna.Join();
    Announce(anna);
    anna.Desktop(
        HeadsetAt({.sender = GUEST, .length = SCALE + HEADS * HEAD, .x = 2, .heads = HEADS}));
    EXPECT_TRUE(anna.FramesUntil([&] { return anna.SeesHeadAt(GUEST, {2, 1.6, 1}); }));
    EXPECT_EQ(anna.CountGhosts(GUEST), 2);
}

TEST(Sessions, PutNobodyWhereNobodyCanStand)
{
    constexpr float NONE = std::numeric_limits<float>::quiet_NaN(),
                    FAR = std::numeric_limits<float>::infinity();
    constexpr int32_t LARGEST = std::numeric_limits<int32_t>::max();
    const std::pair<const char*, Packet> cases[]{{"no scale", {.scale = 0}},
                                                 {"a scale that is none", {.scale = NONE}},
                                                 {"turned inside out", {.scale = -1}},
                                                 {"an infinite place", {.x = FAR}},
                                                 {"a place that is none", {.x = NONE}},
                                                 {"a turn that is none", {.turn = NONE}},
                                                 {"a kind that is none", {.kind = NONE}},
                                                 {"more words than there are", {.kind = 256}},
                                                 {"more words than any number", {.kind = 1e30f}},
                                                 {"the longest header", {.length = LARGEST}},
                                                 {"a header beyond the packet", {.length = 33}},
                                                 {"a packet cut short", {.length = 20, .cut = 12}}};
    peers::Cloud cloud;
    Person anna(cloud);
    anna.Join();
    Announce(anna);
    for (auto [what, packet] : cases) {
        packet.sender = GUEST;
        anna.Logged("CloudPlayerPosition");
        anna.Desktop(HeadsetAt(packet));
        std::vector<std::string> refused;
        EXPECT_TRUE(anna.SlowFramesUntil([&] {
            refused = anna.Logged("CloudPlayerPosition: invalid");
            return !refused.empty();
        })) << what;
        anna.Frames(10);
        EXPECT_TRUE(anna.SeesHeadAt(GUEST, {1, 1.6, 1})) << what;
    }
    anna.Desktop(GuestAt(2));
    EXPECT_TRUE(anna.FramesUntil([&] { return anna.SeesHeadAt(GUEST, {2, 1.6, 1}); }));
}
