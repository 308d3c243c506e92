#pragma once
// The figure of a person: headset, body and controllers. The room of sessions derives from it and
// brings the template "Avatars/User"; without that, photos are without their photographer.

#include "tools/overlays/Overlay.h"

class UserFigure : public Overlay {
public:
    bool hide_vline = false;
    engine::Color player_color;

    // Below the head, whose transform is that of this object.
    virtual void UpdateBodyPosition(engine::Quaternion rotation, float extra_alpha,
                                    bool bad_reception) = 0;
    virtual void SetUserName(const std::string& name, int flags, int model_id) = 0;
};
