// What the check finds in content that no edit would leave.

#include <random>

#include "standalone/Geos.h"
#include "standalone/LocalModel.h"

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

namespace {

class ModelCheckTest : public LocalModelTest {
protected:
    using Corners = std::vector<Vector2d>;

    static std::vector<Vector3d> OnFloor(const Corners& corners)
    {
        std::vector<Vector3d> points;
        for (auto& corner : corners)
            points.emplace_back(corner.x, 0, corner.y);
        return points;
    }
    static std::vector<std::string> Check(const std::vector<Corners>& faces,
                                          const std::vector<Corners>& lines = {})
    {
        FaceEdgeList content;
        for (auto& corners : faces)
            content.push_back(
                ContentEdit::TryCreateFaceDefinition(FaceDefinition::Loop(OnFloor(corners)), {}));
        for (auto& ends : lines)
            content.push_back(
                ContentEdit::NewEdgeDefinition(OnFloor(ends).at(0), OnFloor(ends).at(1)));
        return ModelCheck({FaceEdgeCollection::MakeNewComponentDefinition(content, {}, false)});
    }
};

} // namespace

TEST_F(ModelCheckTest, SaysWhatIsWrong)
{
    const Corners square{{0, 0}, {1, 0}, {1, 1}, {0, 1}};
    EXPECT_THAT(Check({square, {{1, 0}, {2, 0}, {2, 1}, {1, 1}}}, {{{0, 0}, {-1, 0}}}), IsEmpty());
    struct Case {
        std::vector<Corners> faces, lines;
        const char* fault;
    };
    for (const Case& one : std::vector<Case>{
             {{square, square}, {}, "covers 1.000000 m² of face 1"},
             {{{{0, 0}, {3, 0}, {0, 3}, {1, 3}}}, {}, "face 1: crosses itself"},
             {{square}, {{{0, 0}, {0, 1}}}, "a free-standing edge lies on the side of a face"},
             {{}, {{{0, 0}, {0, 1}}, {{0, 1}, {0, 0}}}, "edge 2: an edge is there twice"},
             {{square}, {{{0.5, 0}, {0.5, -1}}}, "face 1: a vertex lies inside an edge"}})
        EXPECT_THAT(Check(one.faces, one.lines), ElementsAre(HasSubstr(one.fault)));
}

TEST_F(ModelCheckTest, FindsAsMuchCoveredAsGeos)
{
    Geos geos;
    std::mt19937 random(1);
    auto polygon = [&] {
        Corners corners;
        do {
            corners.clear();
            for (int k = 3 + int(random() % 4); k > 0; k--) {
                const Vector2d corner{double(random() % 6), double(random() % 6)};
                if (!std::count(corners.begin(), corners.end(), corner))
                    corners.push_back(corner);
            }
        } while (corners.size() < 3 || !geos.IsValid({corners}));
        return corners;
    };
    for (int i = 0; i < 1000; i++) {
        const Corners a = polygon(), b = polygon();
        const double covered = geos.Area({a}) + geos.Area({b}) - geos.AreaOfUnion({{a}, {b}});
        std::string found;
        for (const std::string& fault : Check({a, b}))
            if (const size_t at = fault.find("covers "); at != fault.npos)
                found = fault.substr(at);
        const std::string expected =
            covered < 1e-6 ? "" : "covers " + std::to_string(covered) + " m² of face 1";
        ASSERT_EQ(found, expected) << "pair " << i << testing::PrintToString(Check({a, b}))
                                   << testing::PrintToString(OnFloor(a).size());
    }
}
