#pragma once
// One edit on its way: sent as a list of records, it blinks in the model until the desktop, or the
// headset's own engine, has acknowledged it. Every tool submits its edits here. Main thread.
//
//     auto nat = ExecuteOp::GetNativeGroupTransform();
//     auto move = NewRecord<KMove>();
//     move->vector = nat.Vector3a(vector);
//     ExecuteOp::ExecuteOperations(nat, {move, KApplyGeometry::Named("Move")});

#include <array>
#include <memory>
#include <optional>
#include <vector>

#include "core/Timed.h"
#include "engine/gpu/Mesh.h"
#include "engine/gpu/Shader.h"
#include "geometry/Geometry.h"
#include "geometry/NativeTransform.h"
#include "link/IToolSide.h"
#include "wire/KBase.h"

class ExecuteOp : public engine::Component {
public:
    enum class BlinkSelected { Ignore = 0, Blink = 1, ForRemoval = 2 };

    struct KSetCtx : KBase { // in which opened group the edit happens
        std::string cmd = "edit_set_ctx";
        int cdef_id = 0, client = 0;
        std::vector<int> cgids; // from the outermost level down: definition, group, definition, …
    };
    struct KFeedback : KBase {
        std::string cmd = "feedback";
        int id = 0;
        bool FollowedByFeedbackFlush() const override { return false; }
    };

    static bool CanExecuteOperations();
    // True: the edit must not be made, and the person has been told why.
    static bool ReportIfWeCannotExecuteOperations();

    // `descriptions` normally ends with a KApplyGeometry; `nat` is what its records were encoded
    // with. The edit that blinks until it is done; none if nothing was sent.
    static engine::Ref<ExecuteOp>
    ExecuteOperations(const NativeTransform& nat, RecordList descriptions,
                      BlinkSelected blink_selected = BlinkSelected::Ignore,
                      std::optional<engine::Color> use_color = {});
    // Picks what is selected now, for the desktop to remember.
    static RecordList SaveOldSelectionOps(const NativeTransform& nat);
    // Names the opened group for an edit in it. None: it, or one around it, has no id on the
    // desktop.
    static std::shared_ptr<KSetCtx> EditingContext(std::shared_ptr<GroupGeometry> group);
    // Of the opened group. The first one waits for the geometry's lock.
    static NativeTransform GetNativeGroupTransform();
    static NativeTransform GetNativeGroupTransform(const Geometry::ReadAccess& read_access);

    // Ends the blinking of the edits up to this id; 0: of all.
    static void RemoveBlinkingGameObjects(int remove_id);

    // For the copies: blinks with this edit.
    engine::Ref<engine::Material> GetBlinkMat(engine::Topology topology, bool for_removal);

    void OnFrame() override;
    void OnDestroyed() override;

private:
    void UpdateBlink(float t);

    std::unique_ptr<IBlinkingOverlays> ovs_blinks;
    std::optional<engine::Color> use_color;
    std::array<engine::Owned<engine::Material>, 4> blink_mats;
    std::optional<Timed::Time> time_origin;
    int id = 0;
};
BOOST_DESCRIBE_STRUCT(ExecuteOp, (engine::Component), ())
BOOST_DESCRIBE_STRUCT(ExecuteOp::KSetCtx, (KBase), (cmd, cdef_id, client, cgids))
BOOST_DESCRIBE_STRUCT(ExecuteOp::KFeedback, (KBase), (cmd, id))
