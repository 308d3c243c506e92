#include "cloud/VideoReader.h"

#include <cstring>

#include <gmock/gmock.h>

#include "content/OverlayIds.h"
#include "tools/snapping/SnapTest.h"

using namespace engine;

ENGINE_SCENE("Scene 1", BuildSnapTestScene)

namespace {

class RecordedFile {
public:
    RecordedFile() { Add("VR-1.0v\n", 8); }
    RecordedFile& Chunk(const char* tag, const std::vector<float>& values)
    {
        Add(tag, 4);
        const auto size = int32_t(values.size() * sizeof(float));
        Add(&size, sizeof size);
        Add(values.data(), size_t(size));
        return *this;
    }
    RecordedFile& Cut(size_t bytes)
    {
        all.resize(all.size() - bytes);
        return *this;
    }
    std::vector<uint8_t> all;

private:
    void Add(const void* from, size_t size)
    {
        const auto* bytes = static_cast<const uint8_t*>(from);
        all.insert(all.end(), bytes, bytes + size);
    }
};

constexpr float TIP = 3;

class Replays : public SnapTest {
protected:
    void SetUp() override
    {
        SnapTest::SetUp();
        Load(peers::MakeBox());
        parent = SceneObject::Create("Replay")->transform;
        for (const char* one : {"Overlays/Cylinder", "Overlays/Geometry"})
            SerializeVRTools::RegisterPrefabs(Resource<SceneObject>(one), one);
    }
    void TearDown() override { EXPECT_EQ(log.Exceptions().size(), planned_failures); }

    // A bar at that height, in a frame of that time; scale 0 is damage.
    static std::vector<float> Bar(float time, float height, float scale = 1)
    {
        return {time, scale, OV_CYLINDER, 0, height, 0, 1, height, 0, 0.1f};
    }
    // What shows, by its height.
    std::vector<float> Heights()
    {
        std::vector<float> heights;
        for (int i = 0; i < parent->ChildCount(); ++i)
            for (auto& overlay : parent->Child(i)->object->Below<Overlay>(true))
                if (overlay->object->Active())
                    heights.push_back(overlay->object->Get<Renderer>()->WorldBounds().center.y);
        return heights;
    }
    // Until the recording's next frame is due.
    void Pass(VideoReader& reader, double seconds)
    {
        for (; seconds > 0; seconds -= 1 / 72.0) {
            Frames(1);
            reader.DoFixedUpdate();
        }
    }

    size_t planned_failures = 0;
    Ref<Transform> parent;
};

} // namespace

TEST_F(Replays, LeaveOutWhatIsDamagedAndEnd)
{
    planned_failures = 1;
    RecordedFile recording;
    recording.Chunk("DISP", Bar(10, 1)).Chunk("DISP", Bar(11, 2, 0)).Chunk("DISP", Bar(12, TIP));
    recording.Chunk("XXXX", {1}).Chunk("DISP", Bar(13, 4)).Cut(3);
    VideoReader reader("walk.dat", RawBytes(recording.all), parent);
    Pass(reader, 0.5);
    EXPECT_THAT(Heights(), testing::ElementsAre(testing::FloatEq(1)));
    Pass(reader, 1);
    EXPECT_THAT(Heights(), testing::ElementsAre(testing::FloatEq(1)));
    Pass(reader, 1);
    EXPECT_THAT(Heights(), testing::ElementsAre(testing::FloatEq(TIP)));
    EXPECT_TRUE(reader.ReplayFinished());
    EXPECT_THAT(log.Errors(), testing::Contains("Truncated file: walk.dat"));
}

TEST_F(Replays, KeepAModelUntilItIsLetGo)
{
    constexpr float TAG = -5, RED = 0xFF0000;
    const std::vector<float> triangle{OV_GEOMETRY, 3, 0, 7, 0, 1, 7, 0,   0, 7, 1, 3, 0, 1,  0,
                                      0,           1, 0, 0, 1, 0, 1, RED, 0, 3, 0, 1, 2, TAG};
    std::vector<float> first = Bar(0, 1);
    first.insert(first.begin() + 2, triangle.begin(), triangle.end());
    std::vector<float> last = Bar(2, 3);
    last.insert(last.begin() + 2, TAG);
    RecordedFile recording;
    recording.Chunk("DISP", first).Chunk("DISP", Bar(1, 2)).Chunk("DISP", last);
    VideoReader reader("model.dat", RawBytes(recording.all), parent);
    const auto are = [](std::vector<float> heights) {
        return testing::UnorderedElementsAreArray(heights);
    };
    Pass(reader, 0.5);
    EXPECT_THAT(Heights(), are({7, 1}));
    Pass(reader, 1);
    EXPECT_THAT(Heights(), are({7, 2}));
    Pass(reader, 1);
    EXPECT_THAT(Heights(), are({3}));
}

TEST_F(Replays, RefuseOtherFiles)
{
    const std::vector<uint8_t> other{'R', 'I', 'F', 'F', 0, 0, 0, 0, 0};
    EXPECT_THROW(VideoReader("other.dat", RawBytes(other), parent), BadRecord);
}
