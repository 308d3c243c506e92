#pragma once
// Whatever brings several people into one model: a session joined by its code, or a cloud model
// that others view, too. Who shows people or speaks to them asks for the one that is up:
//
//     if (auto* session = CurrentSession())
//         session->MuteButtonClicked(player_id, true);
//
// Main thread.

#include <string>
#include <vector>

#include "engine/scene/Object.h"

class MultiPlayer;

class IMultiPlayerNetworking {
public:
    static constexpr int EVERYBODY_ELSE = -1; // in place of a player's id

    virtual ~IMultiPlayerNetworking() = default;
    virtual engine::Ref<MultiPlayer> GetMultiPlayer() const = 0; // none: it is ending
    virtual void MuteButtonClicked(int id, bool change_to_muted) = 0;
    // Tells the others a value that all have in common, such as "section_plane".
    virtual void UpdateSharedData(const std::string& key,
                                  const std::vector<double>& parameters) = 0;
    // Calls the others to a place in the model. `forward` and `right` are as long as the scale.
    virtual void Rally(engine::Vector3 center, engine::Vector3 forward, engine::Vector3 right,
                       float scale) = 0;

    // In a session people edit, and may be kept from it. Cloud models are always view-only.
    virtual bool IsCollaborative() const = 0;
    virtual void ViewOnlyButtonClicked(int id, bool change_to_viewonly) {}
};

// The one that is up, with its people; none: nobody else can be seen. For the call at hand: it may
// end with the next record.
IMultiPlayerNetworking* CurrentSession();
