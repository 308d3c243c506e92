#pragma once
// What one stroke of the paint bucket has met, and how the desktop finds it. Each thing is named
// when the hand meets it: an update of the model in the middle of the stroke, such as the answer to
// the one before, takes the old faces' ids away.
//
// Main thread.

#include <set>

#include "painting/PaintedPlaces.h"
#include "tools/snapping/Picks.h"
#include "wire/KBase.h"

class PaintStroke {
public:
    struct How {
        bool inside_groups = false; // the face that is met there; else the whole group
        bool contiguous = false;    // with all that soft edges join to it
    };
    // False: nothing new, or something that can't be painted.
    bool Add(const Picks::Pick& target, bool front_side, How how,
             const Geometry::BVHAccess& access);

    // Itself, or a group between it and the face.
    static bool IsLocked(const Picks::SelectGroup& target);

    bool HasFaces() const { return !faces[0].records.empty() || !faces[1].records.empty(); }
    bool Changes(const std::shared_ptr<SourceMaterial>& paint) const; // something has another one
    RecordList PickRecords() const; // those of back sides first, as the desktop wants them
    void Draw(engine::Ref<engine::Material> face_color, engine::Ref<engine::Material> group_color,
              engine::Ref<engine::Material> highlight) const;

private:
    // One component in the model, wherever it is placed.
    struct Places {
        std::vector<std::shared_ptr<GroupGeometry>> groups; // none: the opened group itself
        std::vector<std::vector<int>> paths;                // of their ids
    };
    std::shared_ptr<const Places> PlacesOf(const std::shared_ptr<GroupGeometry>& group,
                                           const GroupGeometry& opened);
    bool AddGroup(const Picks::SelectGroup& target, const Geometry::ReadAccess& access);
    bool AddFace(const FaceDefinition& face, bool front_side, const Places& places);

    struct Side {
        RecordList records;
        std::set<std::vector<int>> named; // the same, by their ids
    };
    Side faces[2]; // back, front
    RecordList group_records;
    std::set<int> groups;
    std::set<std::shared_ptr<SourceMaterial>> present; // materials before the stroke
    std::unordered_map<const GroupGeometry*, std::shared_ptr<const Places>> known_places;
    PolygonBuilder face_shapes, group_shapes;
};
