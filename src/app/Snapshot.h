#pragma once
// Pictures of the scene for files: the main camera draws once more, with its callbacks and no clock
// moving.

#include <optional>

#include "engine/gpu/Camera.h"

struct SnapshotFrom { // changes only the place it draws from: the head stays
    engine::Camera::Viewpoint place;
    float field_of_view = 60; // vertical degrees
};
engine::Image DrawSnapshot(int width, int height, const std::optional<SnapshotFrom>& from = {});
