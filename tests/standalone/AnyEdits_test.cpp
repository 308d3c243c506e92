// Everything that a person can do to a local model, at random: the model stays whole, and undo and
// redo lead through all of it again, bit for bit.

#include <random>

#include "geometry/SourceMaterial.h"
#include "link/EditRecords.h"
#include "standalone/ModelDump.h"
#include "standalone/ModellingTest.h"

using testing::ElementsAre;
using testing::IsEmpty;

namespace {

class AnyEdits : public ModellingTest {
protected:
    std::mt19937 random;

    // Begins with a box, and with a group of one that stands turned, and mirrored.
    void Begin(unsigned seed)
    {
        random.seed(seed);
        for (const char* name : {"red", "brick"}) {
            auto material = std::make_shared<SourceMaterial>();
            material->name = name;
            material->has_texture = name == std::string("brick");
            material->width_inches = material->height_inches = material->has_texture ? 7 : -1;
            model.materials.push_back(material);
        }
        Box(1, 1, 1);
        RecordList all;
        for (auto& face : Faces())
            all.push_back(Pick(face));
        all.push_back(Simple("edit_make_group"));
        model.Run(all);
        const int group = Group()->group_id;
        const auto turned = Matrix4x4d::GetTranslationRotationMatrix(
            {5, 0, 1}, Quaterniond::AngleAxis(30, Vector3d::up));
        const auto mirrored = Matrix4x4d::GetTranslationScalingMatrix({0, 3, 0}, {-1, 1.5, 1});
        model.Run({PickGroup(group), MoveBy(turned, 1)});
        model.Run({PickGroup(group), MoveBy(mirrored)});
        Box(4, 2, 4);
    }

    // ── What can be done ──

    // One edit; or a group is opened or closed, which is none.
    void Any()
    {
        switch (Below(24)) {
        case 0:
            return OpenAGroup();
        case 1:
            return model.Close();
        case 2:
        case 3:
        case 4:
            return Do({Line(OnFace(), OnFace())});
        case 5:
            return Do({Line(Corner(), Corner() + Way())});
        case 6:
            return Do({Face({Corner(), Corner(), Corner() + Way(), Corner()})});
        case 7:
        case 8:
            return OnAFace([&](const FaceRef& face) {
                return RecordList{PushPull(face, Below(5) / 2.0 - 1, Below(4) == 0)};
            });
        case 9:
            return Do(With({MoveBy(Matrix4x4d::GetTranslationMatrix(Way()), Below(4) - 1)}));
        case 10:
            return Do(With({MoveBy(Turn(), Below(3) - 1)}));
        case 11:
            return Do(With({Simple("edit_delete")}));
        case 12:
            return Do(With({Simple(Below(2) ? "edit_make_group" : "edit_make_component")}));
        case 13:
            return Do(With({Simple(Below(2) ? "edit_lock_group" : "edit_unlock_group"),
                            Simple("edit_turn_group_into_component")}));
        case 14:
            return Explode();
        case 15:
            return Do(With({Paint(), Simple("edit_reverse")}));
        case 16:
            return ChangeMaterials();
        case 17:
            return ChangeTexts();
        case 18:
            return ChangeStrokes();
        case 19:
            return HideEdges();
        case 20:
            return Sculpt();
        case 21:
            return MoveAxes();
        case 22:
            return ChangeComponents();
        default:
            return Curve();
        }
    }

    // ── Keeping account ──

    std::vector<std::string> dumps; // before the first edit, and after each
    std::string last_edit;

    void Do(const RecordList& records)
    {
        last_edit.clear();
        for (auto& record : records)
            last_edit += "\n" + record->ToJson();
        const IdentityToken state = model.state_marker;
        model.Run(records, "edit", true);
        if (model.state_marker.load() != state)
            dumps.push_back(ModelDump(model));
    }

    void ExpectTheWayBack(bool in_groups) // one is nearly always open
    {
        constexpr int EDITS = 200, KEPT = 100;
        const char* another = std::getenv("RANDOM_SEED"); // for longer runs
        Begin(another ? unsigned(std::atoi(another)) : 1);
        dumps = {ModelDump(model)};
        while (dumps.size() <= EDITS) {
            if (in_groups && model.geometry->CurrentGroupIsTopLevel())
                OpenAGroup();
            Any();
            ASSERT_THAT(ModelCheck(model.Definitions()), IsEmpty())
                << "edit " << dumps.size() << last_edit;
        }
        const size_t now = dumps.size() - 1;
        for (size_t back = 1; back <= KEPT; back++) {
            model.Undo();
            ASSERT_TRUE(ModelDump(model) == dumps[now - back]) << "undone " << back;
        }
        for (size_t back = KEPT; back-- > 0;) {
            model.Redo();
            ASSERT_TRUE(ModelDump(model) == dumps[now - back]) << "redone " << back;
        }
    }

private:
    int Below(int count) { return int(random() % unsigned(count)); }
    template <class T>
    T OneOf(const std::vector<T>& all)
    {
        return all.at(size_t(Below(int(all.size()))));
    }

    // ── Where ──

    Vector3d Way()
    {
        Vector3d way;
        for (int axis = 0; axis < 3; axis++)
            way[axis] = (Below(5) - 2) / 2.0;
        return way;
    }
    Matrix4x4d Turn()
    {
        const Vector3d about = Corner();
        const Matrix4x4d turn = Matrix4x4d::GetTranslationRotationMatrix(
            about,
            Quaterniond::AngleAxis(15 * Below(24), Below(2) ? Vector3d::up : Vector3d::right));
        const Matrix4x4d scale = Matrix4x4d::GetTranslationScalingMatrix(
            {}, {Below(4) ? 1.0 : -1.0, Below(4) ? 1.0 : 0.5, 1});
        return turn * scale * Matrix4x4d::GetTranslationMatrix(-about);
    }
    Vector3d Corner()
    {
        const auto edges = Edges();
        return edges.empty() ? Way() : OneOf(edges).v1;
    }
    Vector3d OnFace() // a corner, or the middle of a side
    {
        if (!drawn_on || Below(4) == 0 ||
            model.Opened()->FacesEdges().end() == std::find(model.Opened()->FacesEdges().begin(),
                                                            model.Opened()->FacesEdges().end(),
                                                            FaceEdgeRef(drawn_on)))
            drawn_on = Faces().empty() ? nullptr : OneOf(Faces());
        if (!drawn_on)
            return Corner();
        const SymEdge side = OneOf(drawn_on->EnumEdges());
        return Below(2) ? side.v1 : (side.v1 + side.v2) / 2;
    }
    FaceRef drawn_on;

    // ── Records ──

    Record MoveBy(const Matrix4x4d& matrix, int copies = 0)
    {
        auto record = NewRecord<KMove>();
        record->delta = model.Native().Matrix16a(matrix);
        record->copy = copies;
        return record;
    }
    Record Paint()
    {
        auto paint = NewRecord<KPaint>();
        paint->matname = OneOf<std::string>({"red", "brick", "", "unknown"});
        return paint;
    }
    // Picks something of each kind, or not.
    RecordList With(const RecordList& commands)
    {
        RecordList records;
        if (!Faces().empty() && Below(2))
            records.push_back(Pick(OneOf(Faces())));
        if (!Edges().empty() && Below(3) == 0)
            records.push_back(Pick(OneOf(Edges())));
        if (!Edges().empty() && Below(6) == 0)
            records.push_back(Pick(Corner()));
        if (const auto groups = Groups(); !groups.empty() && Below(2))
            records.push_back(PickGroup(OneOf(groups)));
        if (Below(8) == 0)
            records.push_back(Simple("edit_was_from_back"));
        records.insert(records.end(), commands.begin(), commands.end());
        return records;
    }
    std::vector<int> Groups() const
    {
        std::vector<int> ids;
        for (auto& [id, gdef] : model.Opened()->subgroups())
            ids.push_back(id);
        std::sort(ids.begin(), ids.end());
        return ids;
    }
    template <class F>
    void OnAFace(F records)
    {
        if (!Faces().empty())
            Do(records(OneOf(Faces())));
    }

    // ── Kinds of edits ──

    void OpenAGroup()
    {
        if (const auto groups = Groups(); !groups.empty())
            model.Open(OneOf(groups));
    }
    void Explode()
    {
        const auto groups = Groups();
        if (groups.empty())
            return;
        auto explode = NewRecord<KExplode>();
        explode->id = OneOf(groups);
        Do({explode});
    }
    void ChangeMaterials()
    {
        const auto& table = model.State().cmaterials;
        RecordList records;
        if (table.size() < 3 || Below(3) == 0)
            records.push_back(NewRecord<KNewMaterial>());
        if (!table.empty()) {
            auto rename = NewRecord<KRenameMaterial>();
            auto color = NewRecord<KColorMaterial>();
            auto remove = NewRecord<KDeleteMaterial>();
            rename->name = color->name = remove->name = OneOf(table).name;
            rename->new_display_name = "Wood";
            color->color = random();
            records.push_back(OneOf<Record>({rename, color, remove}));
        }
        Do(records);
    }
    void ChangeTexts()
    {
        const auto& texts = model.Opened()->text_definitions;
        if (texts.empty() || Below(2)) {
            auto add = NewRecord<KAddText>();
            add->arrowend = add->textpivot = model.Point(Corner());
            add->text = "here";
            return Do({add});
        }
        auto change = NewRecord<KMoveText>();
        change->id = OneOf(texts)->entity_id;
        change->erase = Below(2);
        change->textpivot = model.Point(Corner());
        Do({change});
    }
    void ChangeStrokes()
    {
        auto stroke = NewRecord<KSetNote>();
        stroke->key = Below(4);
        stroke->erase = Below(3) == 0;
        stroke->pts = {0, 0, 0, float(Below(9)), 1, 2};
        Do({stroke});
    }
    void HideEdges()
    {
        auto option = NewRecord<KEdgeOption>();
        option->set = Below(2) ? 3 : 0;
        RecordList records;
        for (int i = 0; i < 3 && !Edges().empty(); i++)
            records.push_back(Pick(OneOf(Edges())));
        records.push_back(option);
        Do(records);
    }
    void Sculpt()
    {
        OnAFace([&](const FaceRef& face) {
            auto sculpt = NewRecord<KSculpt>();
            std::vector<Vector3d> points;
            for (const Vector3d& corner : face->loop) {
                points.push_back(corner);
                points.push_back(corner + (Below(2) ? Way() : Vector3d()));
            }
            sculpt->vv = model.Points(points);
            sculpt->edges = {0, Below(2) ? 2 : ~2};
            return RecordList{sculpt};
        });
    }
    void MoveAxes()
    {
        auto axes = NewRecord<KMoveAxes>();
        const NativeTransform native = model.Native();
        axes->org = native.Point3a(Corner());
        axes->x = native.Vector3a(Vector3d::forward);
        axes->y = native.Vector3a(Vector3d::right);
        axes->z = native.Vector3a(Vector3d::up);
        Do({axes});
    }
    void ChangeComponents()
    {
        std::vector<std::string> names;
        for (auto& cdef : model.Definitions())
            if (!cdef->cdef_name.empty())
                names.push_back(cdef->cdef_name);
        if (names.empty())
            return;
        std::sort(names.begin(), names.end());
        auto rename = NewRecord<KRenameComponent>();
        auto remove = NewRecord<KDeleteComponent>();
        rename->name = remove->name = OneOf(names);
        rename->new_name = "Door";
        Do({Below(3) ? Record(rename) : Record(remove)});
    }
    void Curve()
    {
        auto curve = NewRecord<KAddCurve>();
        curve->v_list = model.Points({Corner(), Corner() + Way(), Corner()});
        Do({curve});
    }
};

} // namespace

TEST_F(AnyEdits, ComeBackThroughUndoAndRedo)
{
    ExpectTheWayBack(false);
}

TEST_F(AnyEdits, ComeBackThroughUndoAndRedoInOpenedGroups)
{
    ExpectTheWayBack(true);
}
