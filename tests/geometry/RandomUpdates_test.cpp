// Whatever a desktop has changed, and in whatever way it has sent that, the model is the same as
// one that is sent as a whole.

#include <random>

#include "geometry/ModelTest.h"

namespace {

// One item of the random model, from which both a whole definition and a partial change are
// written to a stream.
struct Thing {
    enum Kind { SQUARE, LINE, PICTURE, GROUP } kind;
    int id; // of its first entity; there are ten for each thing
    Vector3d at;
    double size;
    int inside; // of a group: the definition it places; otherwise a material

    void AddTo(EntityStream& stream) const
    {
        switch (kind) {
        case SQUARE:
            stream.Polygon({at, at + Vector3d{size, 0, 0}, at + Vector3d{size, 0, size},
                            at + Vector3d{0, 0, size}},
                           {0, 1, 0}, id, inside);
            break;
        case LINE:
            stream.Edge(id, at, at + Vector3d{0, size, 0});
            break;
        case PICTURE:
            stream.Image(id, inside, at);
            break;
        case GROUP:
            // The matrix swaps x and z and scales along one axis. Its determinant is -size, so a
            // size of 1 mirrors the group, while -0.5 shrinks it without mirroring.
            stream.Group(id, inside,
                         Matrix4x4d::GetTranslationMatrix(at) *
                             Matrix4x4d::GetMatrixFrom3x3({0, 0, size}, {0, 1, 0}, {1, 0, 0}));
        }
    }
};

// Keeps its own record of what the definitions hold. ChangePart edits the record and tells of the
// edit, SendWhole sends the record as it stands, and Cycle wraps either in an update. Both ways
// rest on the same record, so a model with a long history and a fresh one must give the same
// Found.
class RandomUpdates : public ModelTest {
protected:
    static constexpr int DEFINITIONS = 6;
    std::mt19937 random;
    std::map<int, std::vector<Thing>> definitions;
    std::map<int, int> flags;
    // Rises by ten for each thing made and is not reset between seeds, so the ids of two things do
    // not overlap.
    int next_id = 1000;
    const std::vector<std::shared_ptr<SourceMaterial>> materials{
        MakeMaterial("red"), MakeMaterial("photo", 1, 2), MakeMaterial("map", 3, 1)};

    // Gives 0 to limit - 1, so limit must be above 0. Somewhere builds on it and gives -10 to 9.99
    // in steps of 0.01.
    int Below(int limit) { return int(random() % unsigned(limit)); }
    double Somewhere() { return Below(2000) / 100.0 - 10; }

    // Only later definitions stand inside earlier ones.
    Thing MakeThing(int definition)
    {
        // For definition 2 this is 3, and a group there places 3, 4 or 5. The last definition has
        // 0 left and gets no group, so the placements can't form a cycle.
        const int deeper = DEFINITIONS - 1 - definition;
        const auto kind = Thing::Kind(Below(deeper > 0 ? 6 : 3));
        const Vector3d at{Somewhere(), Somewhere(), Somewhere()};
        next_id += 10;
        if (kind >= Thing::GROUP)
            return {Thing::GROUP, next_id, at, Below(2) ? 1.0 : -0.5,
                    definition + 1 + Below(deeper)};
        return {kind, next_id, at, 1.0 + Below(3),
                kind == Thing::PICTURE ? 1 + Below(2) : Below(3)};
    }

    // A part of the definition, and how the desktop tells of it in "addentities".
    EntityStream ChangePart(int definition)
    {
        auto& things = definitions[definition];
        std::vector<double> gone;
        std::vector<Thing> sent;
        // One to three steps, of which a later one may hit a thing that an earlier one has added
        // or changed.
        for (int times = 1 + Below(3); times > 0; times--) {
            const int choice = Below(3);
            if (choice == 0 || things.empty()) {
                sent.push_back(things.emplace_back(MakeThing(definition)));
                continue;
            }
            Thing& thing = things[Below(int(things.size()))];
            // The new step outdates what was to be sent for this thing. Sending both would bring
            // the same ids twice.
            std::erase_if(sent, [&](const Thing& one) { return one.id == thing.id; });
            if (choice == 1) {
                // Five ids cover a square, with four edges and a face. For smaller things, or one
                // added in this same round, this names ids that the geometry never had, and it
                // must put up with that.
                for (int i = 0; i < 5; i++)
                    gone.push_back(thing.id + i);
                // The reference points into the vector, so it must not be used after this line.
                things.erase(things.begin() + (&thing - things.data()));
                continue;
            }
            const int id = thing.id;
            thing = MakeThing(definition);
            for (int i = 0; i < 5; i++)
                gone.push_back(id + i);
            // The new content takes over the old ids, perhaps as another kind of thing. The same
            // id is then both removed and sent, which is why the removal goes into the stream
            // first.
            thing.id = id;
            sent.push_back(thing);
        }
        EntityStream stream;
        stream.Removing(gone);
        std::shuffle(sent.begin(), sent.end(), random);
        for (auto& thing : sent)
            thing.AddTo(stream);
        return stream;
    }
    void SendWhole(int definition)
    {
        EntityStream stream;
        // A copy, so that shuffling leaves the order in the record alone.
        auto things = definitions[definition];
        std::shuffle(things.begin(), things.end(), random);
        for (auto& thing : things)
            thing.AddTo(stream);
        Send(definition, stream, flags[definition]);
    }

    std::vector<double> SomePath()
    {
        // Follows the first group of each definition and goes on with a chance of two in three. It
        // ends at the last definition at the latest, as that has no group.
        std::vector<double> path;
        for (int definition = 0; Below(3) > 0;) {
            auto& things = definitions[definition];
            auto group = std::find_if(things.begin(), things.end(),
                                      [](auto& thing) { return thing.kind == Thing::GROUP; });
            if (group == things.end())
                break;
            path.push_back(group->id);
            definition = group->inside;
        }
        return path;
    }
    void Cycle(const std::vector<int>& changed, const std::vector<double>& path,
               const std::function<void(int)>& send)
    {
        // The default material goes in front, so the others begin at index 1.
        auto table = materials;
        table.insert(table.begin(), default_material);
        thread->RStartUpdate(changed, path, Below(2) ? Visibility::Hidden : Visibility::Alternate,
                             table);
        for (int definition : changed)
            send(definition);
        thread->RFlush(false);
        Settle();
    }
    void OpenOrClose()
    {
        // The list is copied, so the read access is given up at the end of this statement, before
        // the thread is asked to change the groups.
        const auto inside = geometry->WaitReadAccess()->CurrentGroup()->children;
        if (inside.empty() || Below(3) == 0)
            thread->RNativeCloseGroup(1 + Below(2));
        else
            thread->RNativeOpenGroup(inside[Below(int(inside.size()))]);
        Settle();
    }
    void SendAll()
    {
        std::vector<int> all;
        for (int i = 0; i < DEFINITIONS; i++)
            all.push_back(i);
        // Definitions may thus arrive before or after the ones that place them.
        std::shuffle(all.begin(), all.end(), random);
        Cycle(all, {}, [this](int definition) { SendWhole(definition); });
    }

    // Each face and edge that tools can find, with its place and its look.
    std::multiset<std::string> Found() const
    {
        // Two leaves with the same text must count as two, which a plain set would hide.
        std::multiset<std::string> found;
        for (auto& leaf : Leaves()) {
            std::string text;
            auto add = [&](double number) {
                text += std::to_string(std::lround(number * 1000)) + " ";
            };
            // The ids of the groups on the way up tell the places of one definition apart.
            for (auto level = leaf->group_geom->path.get(); level; level = level->above.get())
                text += std::to_string(level->group_id) + " in ";
            // The division cancels the factor in add, so the id 1014 is written as 1014.
            add(leaf->Definition().entity_id / 1000.0);
            leaf->ForEachVertex([&](const Vector3d& vertex) {
                for (double number : {vertex.x, vertex.y, vertex.z})
                    add(number);
            });
            if (auto face = leaf->Definition().IfFace())
                text += face->mat1->name;
            found.insert(text);
            EXPECT_TRUE(leaf->group_geom->is_active_rec());
            EXPECT_NE(leaf->drawn_name.number, 0) << text;
        }
        // One drawn piece for each leaf. A piece left over from a removed face would show here.
        EXPECT_EQ(feed->pieces.size(), found.size());
        return found;
    }
};

TEST_F(RandomUpdates, LeaveWhatAWholeModelBrings)
{
    for (unsigned seed = 1; seed <= 8; seed++) {
        random.seed(seed);
        definitions.clear();
        flags.clear();
        for (int i = 0; i < DEFINITIONS; i++)
            for (int things = 2 + Below(3); things > 0; things--)
                definitions[i].push_back(MakeThing(i));
        NewModel();
        SendAll();
        for (int updates = 0; updates < 40; updates++) {
            // May stay empty, and the cycle is then just a start and a flush.
            std::vector<int> changed;
            for (int i = 0; i < DEFINITIONS; i++)
                if (Below(4) == 0)
                    changed.push_back(i);
            std::shuffle(changed.begin(), changed.end(), random);
            // Chosen before the cycle changes the record, so the path may name a group that this
            // same cycle takes away.
            const auto path = Below(3) ? std::vector<double>() : SomePath();
            Cycle(changed, path, [this](int definition) {
                // The record changes in either case. If the whole is sent, the part is dropped,
                // because the record already holds the edit.
                const EntityStream part = ChangePart(definition);
                if (Below(2)) {
                    flags[definition] = Below(2);
                    SendWhole(definition);
                } else {
                    thread->RAddEntities(definition, part, {}, "", {});
                }
            });
            if (Below(3) == 0)
                OpenOrClose();
            if (Below(3) == 0)
                thread->RReorientComponentInstances(
                    {float(Somewhere()), float(Somewhere()), float(Somewhere())});
            Settle();
        }
        // Groups nest at most five deep here, so this closes whatever is open. The model is then
        // sent whole with flags of 0, as the fresh one below is, so that the two differ in their
        // history alone.
        thread->RNativeCloseGroup(100);
        flags.clear();
        SendAll();
        const auto changed = Found();
        const auto bounds = BoundsOf(0);

        NewModel();
        SendAll();
        ASSERT_EQ(changed, Found()) << "seed " << seed;
        ExpectNear(bounds.center, BoundsOf(0).center);
        ExpectNear(bounds.extents, BoundsOf(0).extents);
    }
    EXPECT_EQ(log.Errors(), std::vector<std::string>());
    EXPECT_EQ(log.Exceptions(), std::vector<std::string>());
}

} // namespace
