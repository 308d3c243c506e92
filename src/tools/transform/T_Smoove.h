#pragma once
// Pulls a surface like clay. What the hand takes hold of follows it whole, or the selection does;
// all that lies round it within the radius follows less and less, and is divided finely enough to
// bend. The stick changes the radius, and the space can be twisted as well.

#include "tools/snapping/SnappingTool.h"
#include "tools/transform/SculptSearch.h"
#include "tools/transform/WeightPoints.h"

class T_Smoove : public SnappingTool {
public:
    // ── Set in the template ──
    engine::Ref<engine::Material> smoovePercentMat; // of the dots: WeightPoints
    engine::Ref<engine::Material> blackMat;         // of the circle
    engine::Ref<engine::Material> moveMat;          // its colour is that of the edges

    // ── Preferences ──
    // Pieces are divided until they are shorter than this part of the radius; 0: never.
    static double GetAutoSplitFraction(); // "unity_sculpt_split"
    static void SetAutoSplitFraction(double fraction);
    static bool GetSpaceTwist(); // "unity_sculpt_rot": the hand also turns the space
    static void SetSpaceTwist(bool on);
    static bool GetSmoothMode(); // "unity_sculpt_smooth2": edges that it adds aren't drawn
    static void SetSmoothMode(bool on);

    void InitializeTool() override;
    bool HandleHover(Controller& ctrl) override;
    void HandleDrag(Controller& follow_ctrl, engine::Ref<Controller> other_ctrl) override;
    void HandleAccept() override;
    bool HandleCustomJoystick(Controller& ctrl, bool side_effects, float& sensitivity) override;
    std::vector<PopupMenuItem> ToolMenuCommands(Controller& ctrl) override;

private:
    struct Pull { // of one frame
        Vector3d source;
        Vector3d translation, axis; // the axis has length 1
        double half_angle = 0;      // radians, about the axis; 0: it only moves

        // How strongly it follows, from 0 to 1.
        Vector3d Displaced(const Vector3d& place, double weight) const;
    };
    struct Shown {                                      // what people saw last, and so what is sent
        std::shared_ptr<const SculptedSurface> surface; // none: nothing yet
        std::vector<float> weights;                     // of its vertices
        std::vector<Vector3d> placed;                   // where they go
    };
    class Search { // ends with the drag
    public:
        explicit Search(std::shared_ptr<SculptSearch> job) : job(std::move(job)) {}
        Search(Search&&) = default;
        ~Search()
        {
            if (job)
                job->MarkInterrupted();
        }
        const std::shared_ptr<SculptSearch>& Job() const { return job; }

    private:
        std::shared_ptr<SculptSearch> job;
    };
    struct Grip {
        Vector3d source;
        engine::Quaternion hand{1, 0, 0, 0}; // how it was turned
        engine::Vector3 upwards;             // some direction that isn't the pull's
        bool moves_selection = false;
        InputPointRef guide;
        IgnoreSnapsRef ignore_snaps;
        std::shared_ptr<const CenterEdges> center;
        Search search;
        Shown shown = {};
        std::vector<WeightPoints::Point> points = {}; // of this frame
        WeightPoints dots = {};
    };

    bool StartSculpting(Controller& ctrl, const Pick& closest, bool selected);
    std::optional<Pull> FindPull(Controller& ctrl, engine::Ref<Controller> other_ctrl);
    void TakeTypedRadius();
    void ChangeRadius(Controller& ctrl);
    void SearchAgain(const Pull& pull);
    void DrawCircle(const Pull& pull) const;
    void ShowSurface(const Pull& pull);
    void DrawEdges(O_InstancedEdgesBase& bent, O_InstancedEdgesBase& moved) const;
    std::vector<int> EdgesToSend() const;

    PerUse<Grip> grip{*this};
    TypedLength radius; // stays from drag to drag
    BkgndThread::Dispatcher
        dispatcher; // of all searches; a newer one takes the waiting one's place
};
BOOST_DESCRIBE_STRUCT(T_Smoove, (ToolBase), (smoovePercentMat, blackMat, moveMat))
