// The model with groups inside each other.

#include "peers/Models.h"

namespace peers {

// Each loop runs anticlockwise seen from outside, so all fronts face outwards; the bottom is
// therefore d, c, b, a.
static void AddCube(Entities& content) // of a metre, closed
{
    const Point a{0, 0, 0}, b{1, 0, 0}, c{1, 1, 0}, d{0, 1, 0};
    const Point e{0, 0, 1}, f{1, 0, 1}, g{1, 1, 1}, h{0, 1, 1};
    for (const Loop& side : {Loop{d, c, b, a}, Loop{e, f, g, h}, Loop{a, b, f, e}, Loop{b, c, g, f},
                             Loop{c, d, h, g}, Loop{d, a, e, h}})
        content.AddPolygon({side});
}

Model MakeHouse()
{
    constexpr double OPENS_GROUPS_ITSELF = 2; // the headset
    ModelWriter writer;
    // Finish puts the number of definitions in front, here giving 4, 0, 0, 1, 2.
    writer.clear_values = {0, 0, 1, OPENS_GROUPS_ITSELF};
    auto& house = writer.AddDefinition("house");
    auto &hall = writer.AddDefinition("Hall"), &table = writer.AddDefinition("Table"),
         &chair = writer.AddDefinition("Chair");
    for (auto* cube : {&hall, &table, &chair})
        AddCube(cube->content);
    hall.content.next_id = 52;
    // Placements multiply: Hall is doubled and moved by 2 m, so this table ends up half a metre
    // wide with its corner at (2.5, 0.5, 0).
    hall.content.AddGroup(table.id, Placement::At({0.25, 0.25, 0}, 0, 0.25));

    house.content.AddPolygon({{{-2, -6, 0}, {12, -6, 0}, {12, 6, 0}, {-2, 6, 0}}});
    house.content.next_id = 51;
    house.content.AddGroup(hall.id, Placement::At({2, 0, 0}, 0, 2));
    house.content.next_id = 53;
    const GroupLook component{.component = true};
    const int throne = house.content.AddGroup(chair.id, Placement::At({6, 0, 0}), component);
    house.content.AddGroup(chair.id, Placement::At({8, 0, 0}), component);
    // The inner braces make a flat array, ["name", "Throne"], not an object. The id ties it to the
    // first chair only.
    house.dyncomp.push_back({{"id", throne}, {"attrs", {"name", "Throne"}}});
    return writer.Finish();
}

} // namespace peers
