/*
 * Implements the model feed without drawing, so that tests can see what a renderer would have been
 * told. Th_FeedGroup hands out a GroupFeed, which turns the definitions of a group into leaves
 * with a box and a fresh number, and enters them in `pieces` under that number. Later calls about
 * a leaf find it there by its name. The function members are hooks through which a test can refuse
 * faces, name replaced materials or throw. Every GroupFeed refers back to its Recorder, which must
 * outlive it.
 */
#pragma once
// Stands where the renderer would: makes each leaf with its box, hands out names, and notes what it
// is told.

#include <map>
#include <string>
#include <vector>

#include "geometry/AbstractGeometry.h"
#include "geometry/IModelFeed.h"

class Recorder : public IModelFeed {
public:
    struct Piece {
        // Weak, so that the notes never keep a leaf alive that the model has let go.
        std::weak_ptr<AbstractGeometry> geom;
        std::vector<int> anims; // as they were set
        bool hidden = false;
    };
    // Hiding and animating use at(), which throws for a name that isn't held; removing an unknown
    // name does nothing.
    std::map<int, Piece> pieces; // what the renderer holds, by name
    // While this is off no piece is entered, so calls that look one up by at() would throw.
    bool takes_notes = true;     // of pieces; benchmarks don't measure that
    std::vector<std::string> calls;
    std::vector<std::shared_ptr<HSMaterial>> replaced;
    std::function<bool(const FaceGeometry&)> refuses; // can't be drawn
    std::function<bool(const FaceGeometry&)> uses_replaced_material;
    bool wants_default_texture_pos = false; // of faces outside the opened group
    std::function<void()> on_feed;
    EdgeStyle edge_style;
    bool high_quality = false;
    std::map<int, engine::Color> edge_colors;
    // Built less unregistered: two builds and one removal leave 1.
    int profiles = 0; // registered now

    std::unique_ptr<IGroupFeed> Th_FeedGroup(std::shared_ptr<GroupGeometry> ggeom) override
    {
        // Runs before the feed exists, so a hook that throws leaves the group without one.
        if (on_feed)
            on_feed();
        return std::make_unique<GroupFeed>(*this, std::move(ggeom));
    }
    void Th_Remove(DrawnName name) override { pieces.erase(name.number); }
    void Th_HideTemporarily(DrawnName name) override { pieces.at(name.number).hidden = true; }
    void Th_UnhideAll() override
    {
        for (auto& [id, piece] : pieces)
            piece.hidden = false;
    }
    void Th_SetAnimation(DrawnName name, uint8_t anim) override
    {
        pieces.at(name.number).anims.push_back(anim);
    }
    void Th_ExtractMeshMinimal(std::span<const DrawnName> names,
                               std::vector<engine::Vector3>& vertices, std::vector<int>& triangles,
                               std::vector<int>& stems) override
    {
        // Callers must not ask with an empty list. Otherwise the names only set the number of
        // vertices: three names give three zero vertices and one triangle.
        if (names.empty())
            throw std::runtime_error("nothing to extract");
        vertices.assign(names.size(), {});
        triangles = {0, 0, 0};
        stems = {0, 0};
    }
    void Th_ReplaceMaterialsStart(const std::vector<std::shared_ptr<HSMaterial>>& old) override
    {
        replaced = old;
        calls.push_back("replace start");
    }
    bool Th_RemoveFaceIfReplacedMaterial(DrawnName name) override
    {
        auto geom = pieces.at(name.number).geom.lock();
        auto face = dynamic_cast<FaceGeometry*>(geom.get());
        // An edge, or a leaf that is already gone, gives a null face here, and an unset hook must
        // not be called.
        if (!face || !uses_replaced_material || !uses_replaced_material(*face))
            return false;
        pieces.erase(name.number);
        return true;
    }
    void Th_ReplaceMaterialsDone() override { calls.push_back("replace done"); }
    int Th_BuildEdgesProfile(const GroupGeometry&) override { return ++profiles; }
    void Th_RenewEdgesProfile(int, const GroupGeometry&, const AbstractGeometryList&) override {}
    void Th_UnregisterEdgesProfile(int) override { --profiles; }
    void Th_ClearEdgesProfileBuilder() override {}
    void Th_FlushEdgesProfiles() override {}
    void Th_Flush() override { calls.push_back("flush"); }
    void Th_FlushAfterAnimate() override { calls.push_back("flush after animate"); }
    void Th_PrepareMeshCollidersData() override { calls.push_back("colliders"); }
    void Th_SetEdgeColorByIndex(int index, engine::Color color) override
    {
        edge_colors[index] = color;
    }
    // Gives 3 to 27 and so never zero: 24 gives 27, 25 gives 3 again.
    uint8_t GuessZShifts(uint32_t random) const override { return 3 + random % 25; }
    void SetHighQuality(bool on) override { high_quality = on; }
    void SetActiveEdgeStyle(const EdgeStyle& style) override { edge_style = style; }
    void SetGlobalAmbientLight(float, float) override {}
    void SetFastSSAO(float) override {}

private:
    class GroupFeed : public IGroupFeed {
    public:
        GroupFeed(Recorder& recorder, std::shared_ptr<GroupGeometry> ggeom)
            : recorder(recorder), ggeom(std::move(ggeom))
        {
        }
        // `rendered` runs parallel to `definitions` and must already be as long. Entries before
        // `start` are left alone, and a refused face leaves its entry as it was.
        void MakeGeometries(AbstractGeometryList& rendered, const FaceEdgeList& definitions,
                            size_t start) override
        {
            for (size_t i = start; i < definitions.size(); i++)
                if (definitions[i]->IfFace()) {
                    auto face = std::make_shared<FaceGeometry>(
                        ggeom, std::static_pointer_cast<FaceDefinition>(definitions[i]));
                    if (FillFaceMesh(*face))
                        Enter(rendered[i] = face);
                } else {
                    auto edge = std::make_shared<EdgeGeometry>(
                        ggeom, std::static_pointer_cast<EdgeDefinition>(definitions[i]));
                    edge->SetBBox(edge->AsEdge().GetBBox());
                    edge->drawn_name.number = ++recorder.last_name;
                    stat_egeoms++;
                    Enter(rendered[i] = edge);
                }
        }
        // A refusal comes before any number, count or note is made. The number must be set before
        // Enter, which files the leaf under it.
        bool FillFaceMesh(FaceGeometry& face) override
        {
            if (recorder.refuses && recorder.refuses(face))
                return false;
            BBoxBuilder box;
            face.ForEachVertex(
                [&](const Vector3d& v) { box.Add(static_cast<engine::Vector3>(v)); });
            face.SetBBox(box.GetBBox());
            face.drawn_name.number = ++recorder.last_name;
            // Makes the entry with an empty `geom`; Enter fills that in when the call comes from
            // MakeGeometries.
            if (recorder.takes_notes)
                recorder.pieces[face.drawn_name.number];
            stat_fgeoms++;
            if (!ggeom->is_active_rec())
                needs_default_texture_pos_update |= recorder.wants_default_texture_pos;
            return true;
        }

    private:
        void Enter(const std::shared_ptr<AbstractGeometry>& geom)
        {
            if (recorder.takes_notes)
                recorder.pieces[geom->drawn_name.number].geom = geom;
        }
        Recorder& recorder;
        const std::shared_ptr<GroupGeometry> ggeom;
    };
    // Shared by all groups and never set back, so no number comes twice; the first is 1.
    int last_name = 0;
};
