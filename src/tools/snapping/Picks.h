#pragma once
// What a hand points at: a free point, a corner, a place on an edge or a face, something inside a
// group, or a named point or line. Searches make these picks, tools ask them for their point, their
// text and where the point may go, and the selection is a list of them. They are shared: a tool
// moves the very pick that the search gave it.
//
// Points are in the model's coordinates, those of an item inside a group in its definition's.
// Main thread.

#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "core/AffineSubspace.h"
#include "core/NotAlignedBounds.h"
#include "geometry/AbstractGeometry.h"
#include "geometry/Geometry.h"
#include "tools/overlays/IPick.h"
#include "tools/overlays/OverlayDrawing.h"

class O_InstancedFaces;
class O_InstancedSelFaces;
class O_InstancedThickEdges;
class O_Pointer;

// Placed faces and edges that several picks may share; none: not known.
using Geometries = std::shared_ptr<const AbstractGeometryList>;

struct Picks { // Selection inherits them: Selection::SelectVertex
    class Select;
    class SelectVoid;
    class SelectVertex;
    class SelectAlongEdge;
    class SelectOnFace;
    class SelectGroup;
    using Pick = std::shared_ptr<Select>;

    class Select : public IPick, public std::enable_shared_from_this<Select> {
    public:
        // The overlays of one display of the selection in one colour, made when first needed.
        struct InstancedSelection {
            engine::Color color;
            engine::Ref<O_InstancedThickEdges> oi_edges;
            engine::Ref<O_InstancedSelFaces> oi_selfaces;
            engine::Ref<O_InstancedFaces> oi_grpfaces;

            O_InstancedThickEdges& Edges();
            O_InstancedSelFaces& Faces();
        };

        Select() = default;
        Select(const Select&) = delete;

        // ── The point, and where it may go ──
        virtual Vector3d GetPoint() const override = 0;
        virtual Subspace GetSubspace() const override = 0;
        virtual void Adjust(const Vector3d& target) override = 0; // as near to it as allowed
        // Moves the point to that distance from the centre; false: it can't, and stays.
        bool AdjustAtDistance(const Vector3d& center, double distance);
        virtual bool CanRoundToCmScale() const { return true; }
        static Pick GiveUpSelection(const Vector3d& point); // the free point there

        // ── What it is; null for anything else ──
        SelectVertex* IfCorner();
        SelectAlongEdge* IfEdge();
        SelectOnFace* IfFace();
        SelectGroup* IfGroup();
        const SelectVertex* IfCorner() const;
        const SelectAlongEdge* IfEdge() const;
        const SelectOnFace* IfFace() const;
        const SelectGroup* IfGroup() const;

        // ── What people read and see ──
        std::string GetText(const std::string& prefix) const; // " from " gives " from edge"
        virtual std::string _GetText(const std::string& prefix) const = 0;
        virtual void Flash(engine::Color) override {}
        virtual void FlashPossiblyInsideSubgroup(engine::Color color) { Flash(color); }
        virtual void FlashSelection(InstancedSelection&) {}
        virtual void FlashHiddenEdges() {}
        // The icon's number (SnapCodes); turns it, if it has a direction.
        virtual int GetSnatchIcon(engine::Quaternion&) const { return 0; }
        engine::Ref<O_Pointer> FlashSnatchIcon(bool includes_void);

        // ── What it is of the model ──
        Geometries GetAbstractGeometries(bool other_groups_ok) override { return nullptr; }
        std::optional<FaceEdgeList> GetFaceEdgeDefinitions(); // of the opened group
        virtual std::vector<Vector3d> EnumVertices() const { return {}; }
        virtual std::vector<SymEdge> EnumEdges() const { return {}; }
        // A press waits for the access, a frame only tries.
        virtual std::vector<std::shared_ptr<SelectAlongEdge>> FindEdges(const Geometry::ReadAccess&)
        {
            return {};
        }
        virtual bool IsVoid() const { return false; } // a free point
        virtual bool SameAs(const Select&) const { return false; }
        virtual bool ContainsPoint(const Vector3d&) const { return false; }
        // `realgroup`: pictures don't count.
        virtual bool IsSubgroup(bool realgroup) const { return false; }
        virtual bool IsLocked() const { return false; }
        virtual std::optional<std::string> LockedHint() const { return std::nullopt; }
        virtual bool IsDirectlyEditable() const override { return false; }
        // The desktop's ids, and the ends of edges.
        virtual void PushUpdate(std::vector<int>&, std::vector<Vector3d>&) const override {}
    };

    class SelectVoid final : public Select {
    public:
        Vector3d position;

        explicit SelectVoid(const Vector3d& position) : position(position) {}
        Vector3d GetPoint() const override { return position; }
        Subspace GetSubspace() const override { return WholeSpace::singleton(); }
        void Adjust(const Vector3d& target) override { position = target; }
        std::string _GetText(const std::string&) const override { return {}; }
        bool IsVoid() const override { return true; }
    };

    class SelectVertex final : public Select {
    public:
        Vector3d position;
        Geometries fegeoms; // that meet there

        SelectVertex(const Vector3d& position, Geometries fegeoms)
            : position(position), fegeoms(std::move(fegeoms))
        {
        }
        Vector3d GetPoint() const override { return position; }
        Subspace GetSubspace() const override { return SinglePoint(position).Shared(); }
        void Adjust(const Vector3d&) override {}
        std::string _GetText(const std::string& prefix) const override { return prefix + "vertex"; }
        int GetSnatchIcon(engine::Quaternion& rotation) const override;
        void FlashHiddenEdges() override;
        Geometries GetAbstractGeometries(bool other_groups_ok) override { return fegeoms; }
        std::vector<Vector3d> EnumVertices() const override { return {position}; }
        // Those of all faces there, each beginning at this corner.
        std::vector<std::shared_ptr<SelectAlongEdge>>
        FindEdges(const Geometry::ReadAccess& access) override;
        bool SameAs(const Select& other) const override;
    };

    class SelectAlongEdge final : public Select {
    public:
        Vector3d p1, p2;
        double fraction = 0;
        bool exact_fraction = false; // the point is held there
        Geometries fegeoms;          // none: found when needed

        SelectAlongEdge(const Vector3d& p1, const Vector3d& p2, double fraction,
                        bool exact_fraction = false, Geometries fegeoms = {})
            : p1(p1), p2(p2), fraction(fraction), exact_fraction(exact_fraction),
              fegeoms(std::move(fegeoms))
        {
        }
        SymEdge AsEdge() const { return {p1, p2}; }
        // Where the nearest point lies, 0 to 1; 0 on an edge without length.
        static double FractionNearest(const Vector3d& p1, const Vector3d& p2,
                                      const Vector3d& target);
        void _AdjustFraction(double new_fraction); // one at the middle stays there

        Vector3d GetPoint() const override { return p1 + (p2 - p1) * fraction; }
        Subspace GetSubspace() const override;
        void Adjust(const Vector3d& target) override;
        std::string _GetText(const std::string& prefix) const override;
        void Flash(engine::Color color) override;
        void FlashSelection(InstancedSelection& inst) override;
        void FlashHiddenEdges() override;
        int GetSnatchIcon(engine::Quaternion& rotation) const override;
        Geometries GetAbstractGeometries(bool other_groups_ok) override;
        std::vector<Vector3d> EnumVertices() const override { return {p1, p2}; }
        std::vector<SymEdge> EnumEdges() const override { return {AsEdge()}; }
        // What menus ask of each of a hundred thousand edges: found once, under the read lock.
        struct Sides {
            const FaceDefinition *one = nullptr, *other = nullptr; // none unless it has just these
            bool is_smooth = false, is_part_of_curve = false;
        };
        const Sides& GetSides();
        std::vector<std::shared_ptr<SelectAlongEdge>>
        FindEdges(const Geometry::ReadAccess& access) override;
        bool SameAs(const Select& other) const override;
        bool ContainsPoint(const Vector3d& point) const override;
        bool IsDirectlyEditable() const override { return true; }
        void PushUpdate(std::vector<int>& id_list, std::vector<Vector3d>& v) const override;

    private:
        std::optional<Sides> sides;
    };

    class SelectOnFace final : public Select {
    public:
        std::shared_ptr<FaceDefinition> face; // may be none, like the next one
        std::shared_ptr<FaceGeometry> fgeom;
        AffineSpace::Plane plane;
        Vector3d position;
        bool face_center = false; // the point is held there

        Vector3d GetPoint() const override { return position; }
        Subspace GetSubspace() const override;
        void Adjust(const Vector3d& target) override;
        std::string _GetText(const std::string& prefix) const override;
        void Flash(engine::Color color) override;
        // Under the read lock. `place`: from the definition to the model.
        static void FlashOrthogonalFace(const FaceDefinition& face, engine::Color color,
                                        const Matrix4x4d& place = Matrix4x4d::identity);
        void FlashSelection(InstancedSelection& inst) override;
        int GetSnatchIcon(engine::Quaternion& rotation) const override;
        Geometries GetAbstractGeometries(bool other_groups_ok) override;
        std::vector<Vector3d> EnumVertices() const override;
        std::vector<SymEdge> EnumEdges() const override;
        bool SameAs(const Select& other) const override;
        bool ContainsPoint(const Vector3d& point) const override;
        bool IsDirectlyEditable() const override { return face != nullptr; }
        void PushUpdate(std::vector<int>& id_list, std::vector<Vector3d>& v) const override;
    };

    // Made by Selection::_TurnToSelection.
    class SelectGroup final : public Select {
    public:
        const Pick item_select;                        // in the definition's coordinates, or none
        const std::shared_ptr<GroupGeometry> ggeom;    // which holds the item
        const std::shared_ptr<GroupGeometry> topggeom; // the opened group's child on the way there
        std::optional<Vector3d> pickpoint;             // in the model, once it is known

        // Under the read lock, since all that frames need is copied.
        SelectGroup(const Geometry::ReadAccess& access, Pick item_select,
                    std::shared_ptr<GroupGeometry> ggeom, std::shared_ptr<GroupGeometry> topggeom);

        static constexpr double GetTightFittingExpand() { return 0; }
        // Of the opened group's child; none when there isn't one or the geometry is busy.
        std::optional<NotAlignedBounds> TryGetNABounds(double expand) const;
        std::optional<NotAlignedBounds> TryGetNABounds() const; // flat groups get some thickness
        static NotAlignedBounds GetNABounds(const Geometry::ReadAccess& access,
                                            const GroupGeometry& topggeom, double expand);
        static Vector3d GetLocalCenterPoint(const Geometry::ReadAccess& access,
                                            const GroupGeometry& ggeom);
        static engine::Ref<engine::Material> GetMaterialForGroupSelection(engine::Color color);
        const Matrix4x4d& Matrix() const { return matrix; } // from the definition to the model
        bool IsIdentity() const { return matrix == Matrix4x4d::identity; }

        Vector3d GetPoint() const override;
        Subspace GetSubspace() const override;
        void Adjust(const Vector3d& target) override;
        std::string _GetText(const std::string& prefix) const override;
        void Flash(engine::Color color) override;
        void FlashPossiblyInsideSubgroup(engine::Color color) override;
        void FlashSelection(InstancedSelection& inst) override;
        int GetSnatchIcon(engine::Quaternion& rotation) const override;
        Geometries GetAbstractGeometries(bool other_groups_ok) override;
        bool SameAs(const Select& other) const override;
        bool IsSubgroup(bool realgroup) const override;
        bool IsLocked() const override { return topggeom && locked; }
        std::optional<std::string> LockedHint() const override;
        bool IsComponentInstance() const { return topggeom && is_component; }
        bool IsDirectlyEditable() const override { return topggeom != nullptr; }
        void PushUpdate(std::vector<int>& id_list, std::vector<Vector3d>& v) const override;

    private:
        Matrix4x4d matrix, inverse;
        Vector3d local_center;
        std::string kind; // of the opened group's child, like the rest
        bool is_image = false, is_component = false, locked = false;
    };

    class SelectSubspace final : public Select {
    public:
        Vector3d position;
        Subspace subspace;
        Geometries fegeoms;
        std::string select_name = "subspace";

        SelectSubspace(const Vector3d& position, Subspace subspace, std::string select_name,
                       Geometries fegeoms = {})
            : position(position), subspace(std::move(subspace)), fegeoms(std::move(fegeoms)),
              select_name(std::move(select_name))
        {
        }
        Vector3d GetPoint() const override { return position; }
        Subspace GetSubspace() const override { return subspace; }
        void Adjust(const Vector3d& target) override
        {
            position = subspace->ProjectPointInside(target);
        }
        std::string _GetText(const std::string& prefix) const override
        {
            return prefix + select_name;
        }
        int GetSnatchIcon(engine::Quaternion& rotation) const override;
        Geometries GetAbstractGeometries(bool other_groups_ok) override { return fegeoms; }
        std::vector<Vector3d> EnumVertices() const override { return {position}; }
        bool SameAs(const Select& other) const override;
    };
};

inline Picks::SelectVertex* Picks::Select::IfCorner()
{
    return dynamic_cast<SelectVertex*>(this);
}
inline Picks::SelectAlongEdge* Picks::Select::IfEdge()
{
    return dynamic_cast<SelectAlongEdge*>(this);
}
inline Picks::SelectOnFace* Picks::Select::IfFace()
{
    return dynamic_cast<SelectOnFace*>(this);
}
inline Picks::SelectGroup* Picks::Select::IfGroup()
{
    return dynamic_cast<SelectGroup*>(this);
}
inline const Picks::SelectVertex* Picks::Select::IfCorner() const
{
    return dynamic_cast<const SelectVertex*>(this);
}
inline const Picks::SelectAlongEdge* Picks::Select::IfEdge() const
{
    return dynamic_cast<const SelectAlongEdge*>(this);
}
inline const Picks::SelectOnFace* Picks::Select::IfFace() const
{
    return dynamic_cast<const SelectOnFace*>(this);
}
inline const Picks::SelectGroup* Picks::Select::IfGroup() const
{
    return dynamic_cast<const SelectGroup*>(this);
}
