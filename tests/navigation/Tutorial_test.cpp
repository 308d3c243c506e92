#include "navigation/TutorialStand.h"

#include "navigation/NavigationTest.h"

using namespace engine;
using namespace QuorvaneTutorial;

namespace {

// Replays these button masks of the left hand, one in each step.
struct Recordings : IRecordedSessions {
    int opened = 0;
    std::vector<int> masks;

    struct Session : IRecordedSession {
        const std::vector<int> masks;
        size_t at = 0;

        explicit Session(std::vector<int> masks) : masks(std::move(masks)) {}
        void DoFixedUpdate() override { at++; }
        bool ReplayFinished() const override { return at >= masks.size(); }
        std::optional<std::array<int, 2>> ctrl_buttons() const override
        {
            return at == 0 ? std::nullopt : std::optional(std::array{masks.at(at), 0});
        }
        Placement current() const override { return {}; }
    };

    Recordings() { Offer<IRecordedSessions>(this); }
    ~Recordings() override { TakeBack<IRecordedSessions>(this); }
    std::unique_ptr<IRecordedSession> Open(const std::string&, RawBytes, Ref<Transform>) override
    {
        opened++;
        if (masks.empty())
            throw std::runtime_error("Not a Quorvane video file");
        return std::make_unique<Session>(masks);
    }
};

class TheTutorial : public NavigationTest {
protected:
    LessonManager1& Lessons() { return *SceneLoader::Get<LessonManager1>(); }
    Recordings recordings;
};

} // namespace

TEST_F(TheTutorial, TriesABrokenReplayOnce)
{
    Load(peers::MakeBox());
    Lessons().StartTutorial(0);
    Lessons().StartTutorialVideo(RawBytes(std::vector<uint8_t>{1, 2, 3}));
    Frames(50);
    EXPECT_EQ(recordings.opened, 1);
    EXPECT_EQ(log.Errors().size(), 1u);
    EXPECT_EQ(FindAll<TutorialStand>().size(), 1u) << "the lesson stays";
}

TEST_F(TheTutorial, LightsUpTheButtonsOfTheReplay)
{
    recordings.masks = {0, 0, 1, 1 | 1 << 30, 1, 1, 0, 0, 0, 0}; // a bit that no button has
    Load(peers::MakeBox());
    Lessons().StartTutorial(0);
    Frames(2);
    auto lit = [&] {
        std::vector<std::string> names;
        for (auto& controller : FindAll<StaticController>())
            for (auto& renderer : controller->object->Below<MeshRenderer>(true))
                if (renderer->materials.size() == 2)
                    names.push_back(controller->object->name + " " + renderer->object->name);
        return names;
    };
    EXPECT_EQ(lit(), std::vector<std::string>());
    Lessons().StartTutorialVideo(RawBytes(std::vector<uint8_t>{1}));
    Frames(5);
    EXPECT_EQ(lit(), (std::vector<std::string>{"Left trigger"}));
    recordings.masks = {0, 0};
    Frames(100);
    EXPECT_EQ(lit(), std::vector<std::string>()) << "outlines fade";
}
