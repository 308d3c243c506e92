#pragma once
// What a hand has picked in the model, as far as the tool frame needs to know. Snapping fills it.

#include <memory>
#include <vector>

#include "core/AffineSubspace.h"
#include "engine/scene/Value.h"
#include "geometry/AbstractGeometry.h"

class IPick {
public:
    virtual ~IPick() = default;
    virtual Vector3d GetPoint() const = 0;           // in the model
    virtual Subspace GetSubspace() const = 0;        // where the point may move
    virtual void Adjust(const Vector3d& target) = 0; // moves it there, as far as it can
    // The picked faces and edges; none: it names none. `other_groups_ok`: also those inside another
    // group than the opened one.
    virtual std::shared_ptr<const AbstractGeometryList>
    GetAbstractGeometries(bool other_groups_ok) = 0;
    virtual void Flash(engine::Color color) = 0;
    virtual void PushUpdate(std::vector<int>& id_list, std::vector<Vector3d>& v) const = 0;
    virtual bool IsDirectlyEditable() const = 0;
};
