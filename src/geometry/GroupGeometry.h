#pragma once
// One place of a group in the model: a definition, placed, with its final transform into model
// coordinates. The places form a tree under the model itself, one child for each subgroup of the
// definition. Each owns the faces and edges that are drawn and found there.
//
// Read the tree under the geometry's read lock. Only the geometry thread changes it. A group that
// has left the tree stays readable for whoever holds it, but its ancestors may be gone.

#include <atomic>
#include <memory>
#include <vector>

#include "core/IdentityToken.h"
#include "core/Matrix4x4d.h"
#include "core/Published.h"
#include "geometry/GroupDefinition.h"
#include "geometry/Lazy.h"

class AbstractGeometry;
class Geometry;

using AbstractGeometryList = std::vector<std::shared_ptr<AbstractGeometry>>;

// The ids of the groups from the model down to this one. Levels are shared.
struct GroupPath {
    int group_id;
    std::shared_ptr<const GroupPath> above; // none: directly in the model
    ~GroupPath();
};

class GroupGeometry : public std::enable_shared_from_this<GroupGeometry> {
public:
    enum class Visibility : uint8_t {
        Regular = 0,   // inside the opened group
        Hidden = 1,    // not drawn; has no faces and edges
        Alternate = 2, // outside the opened group, drawn in the pale look
    };
    enum Flags : unsigned {
        F_IS_IDENTITY = 1,
        F_IS_ACTIVE_SELF = 2,
        F_NEEDS_UPDATE = 4,
        F_NEEDS_DEFAULT_TEXTURE_POS_UPDATE = 8,
        F_NO_CASTS_SHADOWS = 16,
        F_NO_RECEIVES_SHADOWS = 32,
        F_EDGES_HIDDEN = 64,
    };

    const std::shared_ptr<GroupDefinition> gdef;
    const std::weak_ptr<Geometry> geometry;
    const std::shared_ptr<SourceMaterial> material; // its own, or its parent's
    std::weak_ptr<GroupGeometry> parent;            // none: the model itself
    std::vector<std::shared_ptr<GroupGeometry>> children;
    std::shared_ptr<const GroupPath> path; // none: the model itself
    std::atomic<Visibility> visibility = Visibility::Regular;
    // Number of the animation that moves it in the renderer; 0 and 1: none, casting shadows or not.
    std::atomic<uint8_t> hs_anim = 0;
    unsigned seen_by_walk = 0; // scratch of the geometry thread
    uint8_t hs_zshift = 0;     // depth offset; 0: not chosen yet. Belongs to the feed

    GroupGeometry(std::weak_ptr<Geometry> geometry, std::shared_ptr<GroupDefinition> gdef,
                  const Matrix4x4d& matrix, std::shared_ptr<SourceMaterial> material,
                  bool no_casts_shadows, bool no_receives_shadows, bool edges_hidden);
    ~GroupGeometry();

    std::shared_ptr<GroupGeometry> Parent() const { return parent.lock(); }

    // ── Flags, from any thread ──

    bool is_identity() const
    {
        return Has(F_IS_IDENTITY);
    } // model and definition coordinates agree
    bool is_active_self() const { return Has(F_IS_ACTIVE_SELF); } // the opened group
    bool is_active_rec() const { return visibility == Visibility::Regular; }
    bool no_casts_shadows() const { return Has(F_NO_CASTS_SHADOWS); }
    bool no_receives_shadows() const { return Has(F_NO_RECEIVES_SHADOWS); }
    bool edges_hidden() const { return Has(F_EDGES_HIDDEN); }
    bool Has(Flags flag) const { return flags & flag; }
    void SetFlag(Flags flag, bool value)
    {
        if (value)
            flags |= flag;
        else
            flags &= ~unsigned(flag);
    }

    // ── Placement ──

    const Matrix4x4d& matrix() const { return _matrix; } // from the definition to the model
    // The way back, also from where a component has turned to the user.
    const Matrix4x4d& inverse_original() const;
    Matrix4x4d GetRotatedGDefMatrix() const { return gdef->RotateMatrixBy(angle); }
    void SetMatrix(const Matrix4x4d& matrix);
    void UpdateMatrix(); // after a change of the placement
    float Angle() const { return angle; }
    void Th_SetOrientationAngle(float new_angle); // radians about the definition's upright axis
    bool Th_HasOrientationAngle() const { return angle != 0; }
    float RoughEstimateOfDistanceSqr(engine::Vector3 origin) const;

    // ── Its faces and edges ──

    struct Rendered {
        // One for each member of the definition's list; some may be none. The whole is null until
        // the group has been built.
        std::shared_ptr<const AbstractGeometryList> geometries;
        IdentityToken version; // of the definition's list from which they were made
    };
    bool HasGotRenderedGeometries() const { return has_rendered; }
    std::shared_ptr<const AbstractGeometryList> RenderedGeometries() const; // empty, never null
    Rendered Th_RenderedGeometries() const { return *rendered.Get(); }
    void Th_UpdateRenderedGeometries(std::shared_ptr<const AbstractGeometryList> geometries,
                                     IdentityToken version);

    // Lets go of everything below, without a word to the renderer. Its children.
    std::vector<std::shared_ptr<GroupGeometry>> TakeApart();

    // Registration of its outlines in the renderer; 0: none.
    int Th_EdgesProfile() const { return rendered_geometries_profile; }
    void Th_SetEdgesProfile(int profile) { rendered_geometries_profile = profile; }
    void Th_ForgetEdgesProfile();

private:
    friend class RenderedGroups;

    Matrix4x4d _matrix;
    Lazy<Matrix4x4d> _inverse;
    std::atomic<unsigned> flags = 0;
    float angle = 0;
    std::atomic<bool> has_rendered = false;
    int rendered_geometries_profile = 0;
    size_t place_in_rendered_groups = 0;
    Published<Rendered> rendered;
};
