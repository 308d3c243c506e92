#pragma once
// Round solids, made of sections: rings of points that follow each other.

#include "engine/gpu/Mesh.h"

class Solids {
public:
    float part = 0; // goes into the first texture coordinate of what is added next

    // Rings with the same number of points; a section given twice makes a sharp edge.
    void AddSkin(const std::vector<std::vector<engine::Vector3>>& sections);
    // Turns a line of (radius, height) around Y, then places it.
    void AddTurned(const std::vector<engine::Vector2>& line, const engine::Matrix4x4& place,
                   int corners = 32);
    // A ring of that thickness, lying flat.
    void AddRing(float radius, float thickness, const engine::Matrix4x4& place);
    engine::Ref<engine::Mesh> Finish(const char* name);

private:
    std::vector<engine::Vector3> vertices, normals;
    std::vector<engine::Vector4> uv;
    std::vector<uint32_t> indices;
};

engine::Matrix4x4 Placed(engine::Vector3 at, engine::Vector3 angles = engine::Vector3(0),
                         engine::Vector3 scale = engine::Vector3(1));

// A child that shows a mesh.
engine::Ref<engine::SceneObject> AddPart(engine::Ref<engine::Transform> parent, const char* name,
                                         engine::Ref<engine::Mesh> mesh, const char* material,
                                         engine::Vector3 at = engine::Vector3(0),
                                         engine::Vector3 size = engine::Vector3(1),
                                         engine::Vector3 angles = engine::Vector3(0));
void PutOnLayer(engine::SceneObject& root, int layer); // with all that is below it now
