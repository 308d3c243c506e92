#include "settings/EntityTexts.h"

#include "tools/snapping/SnapTest.h"

using Pick = Picks::Pick;

class EntityTextsTest : public SnapTest {};

TEST_F(EntityTextsTest, AddsUpWhatIsOfOneKind)
{
    auto edge = [](double length) {
        return std::make_shared<Picks::SelectAlongEdge>(Vector3d(), Vector3d(length, 0, 0), 0.5);
    };
    auto text = [](const std::vector<Pick>& selected) {
        ContentCounts counts;
        const EntityTexts texts = EntityTexts::Of(selected, nullptr, true, counts, 34);
        return texts.title + "|" + texts.text;
    };
    EXPECT_EQ(text({edge(2)}), "edge|length: " + ToolBase::Distance2Text(2));
    EXPECT_EQ(text({std::make_shared<Picks::SelectOnFace>(), edge(2), edge(1)}),
              "3 selected|2 edges\n    length: " + ToolBase::Distance2Text(3) +
                  "\n1 face\n    area: " + ToolBase::Area2Text(0));
}
