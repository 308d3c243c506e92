#include "core/Timed.h"

#include "core/RunTest.h"
#include "engine/scene/Template.h"

using namespace engine;

namespace {

// Notes the time that each step of a frame sees.
struct Watch : Component {
    std::vector<double> seen;
    void OnFixedStep() override { seen.push_back(Timed::time().seconds); }
    void OnFrame() override { seen.push_back(Timed::time().seconds); }
};
BOOST_DESCRIBE_STRUCT(Watch, (Component), ())
ENGINE_COMPONENT(Watch)

class TimedTest : public RunTest {};

} // namespace

TEST_F(TimedTest, StandsStillWithinAFrame)
{
    auto object = SceneObject::Create("Watch");
    auto watch = object->Add<Watch>();
    Frame::Step(2 / 72.0); // two fixed steps
    ASSERT_EQ(watch->seen.size(), 3u);
    EXPECT_EQ(watch->seen.front(), watch->seen.back());
    const auto before = Timed::time();
    Frame::Step(0.1);
    EXPECT_EQ(Timed::time() - before, 0.1f);
    DestroyNow(object);
}

TEST_F(TimedTest, PointsInTimeCompareAndRepeat)
{
    using Time = Timed::Time;
    EXPECT_GT(Time::PositiveInfinity, Time(1e300));
    EXPECT_EQ(Time::NegativeInfinity + 1, Time::NegativeInfinity);
    const Time nan(std::nan(""));
    EXPECT_FALSE(nan < Time::Zero || nan >= Time::Zero || nan == nan);
    for (auto earlier :
         {Time::Min(nan, Time::Zero), Time::Min(Time::Zero, nan), Time::Max(Time::Zero, nan)})
        EXPECT_TRUE(std::isnan(earlier.seconds));
    EXPECT_EQ(Time(3.75).MultiplyModulo(2, 1), 0.5f);
}
