#pragma once
// What tools draw over the model for a moment: pointers, edges, faces, labels. Each is an object
// made from a template and kept in an OverlayList, which hands it out again at the next drawing.
// Main thread.

#include "engine/gpu/Mesh.h"
#include "engine/scene/Template.h"
#include "tools/overlays/ISerialization.h"

class ExecuteOp;
class OverlayList;

class Overlay : public engine::Component {
public:
    // Set in the template: by it other users and recordings find the same template. From 1024 on,
    // never changed once it is given. 0: isn't written.
    int overlay_id = 0;
    bool overlay_frozen = false;      // its list passes it over
    bool overlay_for_removal = false; // shows what the edit will take away

    virtual void InitResources() {} // once, when it is made
    virtual void FreeResources() {} // before it goes
    // Draws itself once more into the list, with the materials of the edit.
    virtual void DuplicateToBlinkAfterAccept(OverlayList& ovlist, ExecuteOp& execute_op) {}
    virtual void SerializeOverlay(ISerialization& ser) = 0;
    virtual void DeserializeOverlay(IDeserialization& deser, engine::Vector3 scale) = 0;

    void SerializeOverlayWithId(ISerialization& ser);
    // Place and turn of an object against the model.
    static void SerializeOverlayAt(const engine::Transform& transform, ISerialization& ser);

protected:
    struct Pose { // in the model
        engine::Vector3 position;
        engine::Quaternion rotation;
    };
    static Pose ReadPlace(IDeserialization& deser);
    void MoveTo(const Pose& place, engine::Vector3 scale);
};
BOOST_DESCRIBE_STRUCT(Overlay, (engine::Component), (overlay_id))
