#pragma once
// Transitions: changes of the model's place that nobody should see as a jump. The view turns black,
// the model's root moves, surroundings, shadows and tools follow, and the view comes back. Several
// that are started at once play one after the other, each with its own black.
//
//     auto there = std::make_shared<TeleportingRegular>();
//     there->destination_position = place_in_the_model;
//     there->Start();
//
// Main thread.

#include <memory>
#include <optional>

#include "engine/frame/Task.h"
#include "model/INavigationSide.h"
#include "model/Model.h"
#include "render/TableauChanger.h"

class Controller;
class TeleportingBack;

class TeleportingBase : public std::enable_shared_from_this<TeleportingBase> {
public:
    // Whether "go back" will lead to where the person stood before.
    enum class TelepBack { TurnOff = 0, TurnOn = 1, KeepOldState = 2 };
    // Where the others of a session are called to. No place: to where the person stands afterwards.
    struct Rally {
        std::optional<engine::Vector3> position; // in the model
        float scale = 1;
    };

    float fadeout_time = 0.12f; // seconds until it is black; 0: no black at all

    virtual ~TeleportingBase() = default;
    // Plays behind those that were started before. Without a fade, and with nobody before it, the
    // model has moved when this returns.
    virtual void Start();

    static bool IsQueueEmpty();
    // A new model begins: nothing that was begun in the old one may move it.
    static void ClearAllTeleports();
    static INavigationSide::Teleports& got_any_teleports_since_last_clear();
    // Leads back to where the person stood; none: "go back" isn't offered.
    static std::shared_ptr<TeleportingBack>& location_before_most_recent_teleport();

protected:
    virtual void ChangeLocation(Model& model) = 0; // behind the black
    virtual TableauChanger::Tableau NewTableau(const Model& model) const;
    virtual TelepBack EnableTeleportingBack() const { return TelepBack::TurnOff; }
    virtual bool Confirm() const { return true; } // asked at its turn; false: it isn't wanted now
    virtual std::optional<Rally> RallyAuto() const = 0; // none: calls nobody

private:
    static engine::Task Play(std::shared_ptr<TeleportingBase> self, double wait);
    void Change();
};

class TeleportingRegularOrStep : public TeleportingBase {
public:
    TelepBack teleporting_back = TelepBack::TurnOn;
    void KeepOldStateTeleportingBack() { teleporting_back = TelepBack::KeepOldState; }

protected:
    TableauChanger::Tableau NewTableau(const Model&) const override
    {
        return TableauChanger::Outside;
    }
    TelepBack EnableTeleportingBack() const override { return teleporting_back; }
};

class TeleportingRegular : public TeleportingRegularOrStep {
public:
    engine::Vector3 destination_position{0}; // in the model: comes to lie under the person
    float destination_scale = 0;             // 0: life size
    std::optional<float> look_angle_degrees; // the root's new yaw; none: keeps its turn
    bool change_visible_layers = false;
    bool destination_position_is_global_model_position = false; // the root's own place in the world
    bool disable_rally_to_me_auto_now = false; // calls the others after the move, not before it
    std::shared_ptr<const QCommand> change_shadow_info;

    // While two of them wait, a newer one takes the place of the last: who goes through many scenes
    // wants to see where they lead.
    void Start() override;

    // At once, without black.
    static void
    SetModelPositionForTeleportingTo(Model& model, engine::Vector3 destination_position,
                                     float destination_scale,
                                     std::optional<float> look_angle_degrees,
                                     bool destination_position_is_global_model_position);
    // How the root must move, to bring that point of the model under the head, onto the floor.
    static engine::Vector3 ComputeCameraPositionDelta(engine::Vector3 destination_position);

protected:
    void ChangeLocation(Model& model) override;
    std::optional<Rally> RallyAuto() const override;
};

class TeleportingStep : public TeleportingRegularOrStep { // of a walk
public:
    engine::Vector3 model_offset{0}; // in the world

protected:
    void ChangeLocation(Model& model) override;
    std::optional<Rally> RallyAuto() const override { return std::nullopt; }
};

class TeleportingBack : public TeleportingBase {
public:
    explicit TeleportingBack(const Model& model); // to where the model is now
    engine::Vector3 saved_position, saved_scale;
    engine::Quaternion saved_rotation;
    TableauChanger::Tableau saved_tableau;

protected:
    void ChangeLocation(Model& model) override;
    TableauChanger::Tableau NewTableau(const Model&) const override { return saved_tableau; }
    std::optional<Rally> RallyAuto() const override { return Rally(); }
};

// The room comes or goes; with both values the model also turns about a point of the world.
class TeleportingWarehouseAppearsOrDisappears : public TeleportingBase {
public:
    std::optional<engine::Quaternion> target_model_rotation;
    std::optional<engine::Vector3> fix_point;
    void Start() override;

protected:
    bool Turns() const { return target_model_rotation && fix_point; }
    void ChangeLocation(Model& model) override;
    std::optional<Rally> RallyAuto() const override { return std::nullopt; }
};

class TeleportingBackToWarehouse : public TeleportingBase {
public:
    bool change_visible_layers = false;
    bool telep_back = true;

protected:
    void ChangeLocation(Model& model) override;
    TelepBack EnableTeleportingBack() const override
    {
        return telep_back ? TelepBack::TurnOn : TelepBack::TurnOff;
    }
    std::optional<Rally> RallyAuto() const override { return Rally(); }
};

class TeleportingTurnInPlace : public TeleportingBase {
public:
    // In the room the model turns by this angle, outside the person does.
    TeleportingTurnInPlace(const Controller& ctrl, float angle_degrees);
    // Until it is upright, and its yaw 0. Whoever stands in it, or beside a large one, keeps their
    // place in it; other models keep their own. A tilted one tips about that point first.
    explicit TeleportingTurnInPlace(engine::Vector3 fix_point);
    std::optional<float> angle_degrees;
    engine::Vector3 global_position;

    // At once, without black. The point of the world keeps its place in the model.
    static void TurnModel(Model& model, engine::Vector3 global_fixpoint, float angle_degrees);
    static void TurnModel(float turn_delta);

protected:
    void ChangeLocation(Model& model) override;
    TableauChanger::Tableau NewTableau(const Model&) const override
    {
        return TableauChanger::currentTableau();
    }
    TelepBack EnableTeleportingBack() const override { return TelepBack::KeepOldState; }
    std::optional<Rally> RallyAuto() const override { return std::nullopt; }
};

// The model has stopped moving: surroundings, shadows and tools follow.
class TeleportingContinuousMovementDone : public TeleportingBase {
protected:
    void ChangeLocation(Model&) override {}
    TableauChanger::Tableau NewTableau(const Model&) const override
    {
        return TableauChanger::currentTableau();
    }
    TelepBack EnableTeleportingBack() const override { return TelepBack::KeepOldState; }
    std::optional<Rally> RallyAuto() const override { return Rally(); }
};

class TeleportingOutOfWarehouse : public TeleportingBase { // the model stays where it is
protected:
    void ChangeLocation(Model&) override {}
    TableauChanger::Tableau NewTableau(const Model&) const override
    {
        return TableauChanger::Outside;
    }
    TelepBack EnableTeleportingBack() const override { return TelepBack::KeepOldState; }
    bool Confirm() const override
    {
        return TableauChanger::currentTableau() == TableauChanger::Warehouse;
    }
    std::optional<Rally> RallyAuto() const override { return std::nullopt; }
};
