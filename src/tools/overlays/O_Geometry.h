#pragma once
// A piece of the model as an old recording holds it: a whole mesh with a colour for each part. It
// is read only; today's recordings and packets never carry one. Main thread.

#include "tools/overlays/Overlay.h"

class O_Geometry : public Overlay {
public:
    void InitResources() override;
    void FreeResources() override;
    void SerializeOverlay(ISerialization& ser) override; // std::logic_error
    void DeserializeOverlay(IDeserialization& deser, engine::Vector3 scale) override;

private:
    engine::Owned<engine::Mesh> mesh;
    engine::Ref<engine::Renderer> mesh_renderer;
    engine::Ref<engine::MeshHolder> mesh_filter;
};
BOOST_DESCRIBE_STRUCT(O_Geometry, (Overlay), ())

// As a packet or a recording numbers them; BadRecord: there is none like it.
engine::Topology RecordedTopology(int number);
