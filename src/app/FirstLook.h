#pragma once
// That nobody begins before an empty picture. In a window, the person goes to where they see a new
// model as a whole. Who wears a headset can't be moved: there the demo's model comes before them.
//
// Main thread.

#include "app/Snapshot.h"
#include "vrui/Sight.h"

bool ModelIsThere(); // all of it has arrived
SnapshotFrom WholeModelInView(float field_of_view, float aspect);

class FirstLook {
public:
    explicit FirstLook(bool demo);
    ~FirstLook();
    FirstLook(const FirstLook&) = delete;

private:
    void LookAtModel();
    void BringModel();
    uint64_t model_begins = 0, before_render = 0;
    bool model_is_new = false;
    std::optional<engine::Camera::Viewpoint> in_room; // where the person was before the first model
    std::optional<Sight> sight;                       // of a model that has come before the person
};
