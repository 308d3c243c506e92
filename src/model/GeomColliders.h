#pragma once
// Colliders of the model for those who walk, teleport or drop things on it. They are made when
// somebody asks, since most models change more often than people walk on them.
//
// Main thread.

#include <cstdint>
#include <functional>

struct GeomColliders {
    static constexpr int LARGESKETCHMESH_LAYER = 10; // the model's faces
    static constexpr int FREEFALLING_LAYER = 12;     // groups that fall freely
    static constexpr int CUSTOMSCENE_LAYER = 18;     // the surroundings that a desktop has sent

    // May be called every frame: takes over what is ready, and asks for the rest.
    static void LazilyUpdateAllVisibleMeshes();
    // The answer is to be asked again until it says that the colliders are those of the model as it
    // is now.
    static std::function<bool()> MakeCollidersUpdateCheck();
};
