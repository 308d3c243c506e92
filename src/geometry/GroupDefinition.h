#pragma once
// One placement of a definition inside another: which, where, and with what material, layer,
// animation and attributes.

#include <atomic>
#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "geometry/NativeFrame.h"

class ComponentDefinition;
class SourceMaterial;

// The desktop's attributes of a group, as pairs of key and value. They never change.
class DynCompAttrs {
public:
    explicit DynCompAttrs(std::vector<std::string> attrs);
    const std::vector<std::string> attrs; // key at 2k, value at 2k + 1
    // Keys that begin with "*" head the boxes of the information page, and aren't in here.
    const std::map<std::string, std::string>& Dict() const { return attrs_dict; }

private:
    std::map<std::string, std::string> attrs_dict;
};

class GroupDefinition {
public:
    // What moves when the placement is clicked.
    struct Animation {
        enum EVariable : int { X = 0, Z = 1, Y = 2, RotX = 3, RotZ = 4, RotY = 5 }; // Y is up
        static constexpr int RotFirst = 3; // below: translations in metres, from here on angles

        EVariable variable = X;
        double minimum = 0, maximum = 0;
        float speed = 0, ease_in = 0, ease_out = 100;
        std::vector<float> sequence; // empty, or more than two values
    };

    int group_id = 0; // the desktop's id of the group, component instance or image
    bool locked = false;
    bool no_casts_shadows = false;
    bool no_receives_shadows = false;
    int group_layer = -1; // index into the model's layers; -1: on none, always shown
    Matrix4x4d original_matrix = Matrix4x4d::identity; // from `cdef` to the definition around it
    std::shared_ptr<SourceMaterial> material; // for faces without one; the default: the parent's
    std::shared_ptr<ComponentDefinition> cdef;
    std::shared_ptr<const Animation> animation;
    std::shared_ptr<const DynCompAttrs> dyn_comp_attrs;
    // The group that is opened natively lies inside this placement. Read without a lock.
    std::atomic<bool> contains_natively_opened_group = false;

    GroupDefinition() = default;
    GroupDefinition(const GroupDefinition&) = delete;
    ~GroupDefinition();

    // The placement, turned by `angle` (radians) about the definition's own upright axis.
    Matrix4x4d RotateMatrixBy(float angle) const;

    // ── Opened groups, geometry thread ──

    // Where the content around it and its own content stand.
    struct Frames {
        NativeFrame around, inside;
        bool operator==(const Frames&) const = default;
    };
    // How it was placed, while those frames are others. It moves from there, so that it comes back
    // exactly.
    struct Drawn {
        Matrix4x4d matrix;
        Frames frames;
    };
    Matrix4x4d MatrixIn(const Frames& now, const Frames& then) const;
    void Reframe(const Frames& now, const Frames& then);
    std::unique_ptr<const Drawn> TakeDrawn() { return std::move(drawn); }
    void SetDrawn(const Drawn& known) { drawn = std::make_unique<Drawn>(known); }
    // Of a group that this one takes the place of.
    void TakeOverDrawn(const GroupDefinition& other)
    {
        drawn = other.drawn ? std::make_unique<Drawn>(*other.drawn) : nullptr;
    }

    // Attributes; null and none when there are none.
    const std::map<std::string, std::string>* TryGetDynCompAttributes() const;
    std::optional<std::string> GetDynCompValue(const std::string& key) const;
    bool AreEdgesHidden() const { return AreEdgesHidden(dyn_comp_attrs.get()); }
    static bool AreEdgesHidden(const DynCompAttrs* attrs); // "vr:show_edges" is a number up to 0

    // The attribute boxes of the information page, in order.
    struct DynBoxItem {
        int extra_ident = 0; // level
        std::string key;
        std::optional<std::string> value; // none: a heading
    };
    struct DynBox {
        std::string title;
        std::vector<DynBoxItem> items;
    };
    std::vector<DynBox> EnumStarredDynComp() const;

private:
    std::unique_ptr<const Drawn> drawn; // none: it is as it was placed
};
