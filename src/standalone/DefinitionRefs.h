#pragma once
// Short names for what every part of the editing engine hands round: definitions, shared between
// the model, the steps that undo its changes, and the edit that is running.

#include <memory>

#include "geometry/ComponentDefinition.h"
#include "geometry/EdgeDefinition.h"
#include "geometry/FaceDefinition.h"
#include "geometry/GroupDefinition.h"
#include "geometry/TextDefinition.h"

using FaceEdgeRef = std::shared_ptr<FaceEdgeDefinition>; // a face or a free-standing edge
using FaceRef = std::shared_ptr<FaceDefinition>;
using EdgeRef = std::shared_ptr<EdgeDefinition>;
using GroupRef = std::shared_ptr<GroupDefinition>; // placed in the definition
using TextRef = std::shared_ptr<TextDefinition>;
using CDefRef = std::shared_ptr<ComponentDefinition>;

// The definition as what it is, or none when it is of the other kind. T: FaceDefinition,
// EdgeDefinition, or FaceEdgeDefinition for both.
template <class T>
std::shared_ptr<T> AsKind(const FaceEdgeRef& fedef)
{
    if constexpr (std::is_same_v<T, FaceEdgeDefinition>)
        return fedef;
    else if constexpr (std::is_same_v<T, FaceDefinition>)
        return fedef->IfFace() ? std::static_pointer_cast<FaceDefinition>(fedef) : nullptr;
    else
        return fedef->IfEdge() ? std::static_pointer_cast<EdgeDefinition>(fedef) : nullptr;
}
