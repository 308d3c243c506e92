// Records that are read while earlier ones still wait mean what they mean in their turn.

#include "geometry/ModelTest.h"

#include <sstream>

#include <gmock/gmock.h>

#include "geometry/TextDefinition.h"

using testing::ElementsAreArray;
using testing::IsEmpty;

// Checks that records read early, while earlier requests still wait, produce the same definitions
// as records read strictly in turn. Ask replays a stored Record as a whole definition or as a
// change, and Content turns the resulting definitions and materials into lines that can be
// compared. The first test plays one list of records twice, once settling after each and once with
// the geometry thread held back. The second sends one definition large enough to be split among
// threads, with faces whose edges lie far away in the stream.
class ReadingAheadTest : public ModelTest {
protected:
    using Materials = std::vector<std::shared_ptr<SourceMaterial>>;
    struct Record {
        int id;
        RawBytes raw;
        bool whole = true; // else "addentities"
        int flags = 0;
    };

    void Ask(const Record& record)
    {
        if (record.whole)
            Send(record.id, record.raw, record.flags);
        else
            thread->RAddEntities(record.id, record.raw, {}, "", {});
    }
    // All that reading has made of them, to the bit.
    std::vector<std::string> Content(int definitions, const Materials& materials) const
    {
        std::vector<std::string> lines;
        for (int id = 0; id < definitions; id++) {
            for (auto& member : Definition(id)->FacesEdges()) {
                std::ostringstream line;
                // Hexfloat writes doubles exactly; the default six digits would hide a difference
                // in the last bits.
                line << std::hexfloat << id << ' ' << member->entity_id;
                if (auto* edge = member->IfEdge())
                    line << " edge " << int(edge->GetEdgeMaterialIndex());
                if (auto* face = member->IfFace()) {
                    line << " face " << int(face->hs_face_zshift) << ' ' << face->mat1->name;
                    for (int i = 0; i < face->loop.Length(); i++)
                        line << ' ' << face->loop.EdgeFlags(i);
                }
                member->ForEachVertex(
                    [&](const Vector3d& v) { line << ", " << v.x << ' ' << v.y << ' ' << v.z; });
                lines.push_back(line.str());
            }
            for (auto& text : Definition(id)->text_definitions)
                lines.push_back(text->text);
        }
        // Reading also changes the materials, so use counts and colour slots must come out in the
        // same order too.
        for (auto& material : materials)
            lines.push_back(std::to_string(material->usage_count) + " uses, edge colour " +
                            std::to_string(material->edge_color_index));
        return lines;
    }
};

TEST_F(ReadingAheadTest, GivesTheSameAsReadingInTurn)
{
    // Edges in colours that nobody has used yet, meshes that draw their offsets, and a definition
    // that comes again, at first left out as too large, then with a change.
    std::vector<Record> records;
    for (int id = 0; id < 20; id++) {
        EntityStream stream = EntityStream::Grid(5 + id);
        // The factor runs through 1 to 10, each twice and out of order: id 0 gives 1, id 1 gives 7
        // / 2 + 1 = 4, id 3 gives 21 % 20 / 2 + 1 = 1.
        stream.Edge(9001, {0, 0, 0}, {1, 0, double(id)}, QEntity::FL_EDGE_EXTRA,
                    {65536.0 * (1 + id * 7 % 20 / 2)});
        stream.Mesh(9002, {{0, 0, 0}, {1, 0, 0}, {1, 1, double(id)}});
        stream.Square(2, 9100, id % 10).Text(9200, {0, 0, 0}, {65.0 + id});
        records.push_back({id, stream});
    }
    records.push_back({3, records[4].raw, true, ComponentDefinition::CF_SKIPPED_CONTENT});
    records.push_back({3, records[5].raw});
    // The change removes the mesh that the record just before brought, so it only works on top of
    // that record's result.
    records.push_back({3, EntityStream().Removing({9002}).Square(3, 9300), false});

    std::vector<std::string> results[2];
    for (const bool ahead : {false, true}) {
        NewModel();
        Materials materials{default_material};
        for (int i = 0; i < 10; i++)
            materials.push_back(MakeMaterial("m" + std::to_string(i)));
        const auto last = materials.emplace_back(MakeMaterial("last"));
        std::vector<int> ids(20);
        std::iota(ids.begin(), ids.end(), 0);
        std::promise<void> go;
        // Everything queued after this waits behind it until `go` is set.
        if (ahead)
            thread->RWaitForSync([&] { go.get_future().wait(); });
        thread->RStartUpdate(ids, {}, {}, materials);
        // Counted after the first table is handed over, so whatever that call keeps belongs to the
        // baseline.
        const long owners = last.use_count();
        for (auto& record : records) {
            Ask(record);
            if (!ahead)
                Settle();
        }
        // The table changes, but not for what came before it.
        thread->RStartUpdate(std::vector<int>{20}, {}, {}, Materials{default_material, last});
        Send(20, EntityStream::Grid(20).Square(1, 9000, 0));
        // Releasing the thread earlier could let the records be read in turn after all, and the
        // comparison would prove nothing.
        while (ahead && last.use_count() < owners + 2) // the table and the face
            std::this_thread::yield();
        if (ahead)
            go.set_value();
        thread->RFlush(false);
        Settle();
        results[ahead] = Content(21, materials);
    }
    // Two empty lists would be equal as well.
    EXPECT_GT(results[0].size(), 4000u);
    EXPECT_THAT(results[1], ElementsAreArray(results[0]));
    EXPECT_THAT(log.Errors(), IsEmpty());
}

TEST_F(ReadingAheadTest, TheThreadsThatShareALargeDefinitionAgree)
{
    constexpr int N = 30'000; // 8 MB, so three parts
    EntityStream stream;
    std::vector<int> faces, edges;
    for (int i = 0; i < N; i++) {
        const double x = i;
        // Triangle 0 has edges 1 to 3, but its face names 299991 to 299993, the edges of the last
        // triangle.
        const int id = 10 * i + 1, other = 10 * (N - 1 - i) + 1; // mostly in another part
        stream.Edge(id, {x, 0, 0}, {x, 0, 1}).Edge(id + 1, {x, 0, 1}, {x + 1, 0, 0});
        stream.Edge(id + 2, {x + 1, 0, 0}, {x, 0, 0});
        stream.Face(id + 3, {0, 1, 0}, {{double(other), other + 1.0, other + 2.0}});
        faces.push_back(id + 3);
        if (i % 1000 == 0) {
            // No face names these edges, so they must be left standing, behind the faces.
            stream.Edge(id + 4, {x, 0, 0}, {x, 1, 0});
            edges.push_back(id + 4);
        }
    }
    Update({{0, stream}});
    const auto& members = Definition(0)->FacesEdges();
    ASSERT_EQ(members.size(), faces.size() + edges.size());
    for (int i = 0; i < N; i++) {
        ASSERT_EQ(members[i]->entity_id, faces[i]);
        // Face 0 starts at x = 29999, which shows that its edges were found at the other end of
        // the stream.
        ASSERT_NEAR(members[i]->IfFace()->loop[0].x, N - 1 - i, 1e-6);
    }
    for (size_t i = 0; i < edges.size(); i++)
        ASSERT_EQ(members[N + i]->entity_id, edges[i]);
    EXPECT_THAT(log.Warnings(), IsEmpty());
}
