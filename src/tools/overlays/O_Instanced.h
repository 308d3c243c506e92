#pragma once
// Overlays of many small pieces, drawn together: edges, cylinders, triangles, boxes. Whoever draws
// takes one, says StartAdding, and adds piece after piece. Positions are in the model; a piece with
// one that isn't finite is left out.

#include "core/NotAlignedBounds.h"
#include "core/Vector3d.h"
#include "engine/gpu/Camera.h"
#include "tools/overlays/OverlayList.h"

class O_Instanced : public Overlay {
public:
    engine::Ref<engine::Material> material; // shared; never destroyed here
    bool receiveShadows = true;

    virtual void StartAdding() = 0;
    virtual void DrawMeshes(engine::Camera& camera); // just before it culls
    // Some direction at right angles to that one.
    static engine::Vector3 GetOrthogonal(engine::Vector3 dir0);

    void OnEnabled() override;
    void OnDisabled() override;

protected:
    virtual engine::Ref<engine::Mesh> GetMesh() { return {}; }
    virtual void GetMatrices(std::vector<engine::Matrix4x4>& places) const {}
};

class O_InstancedEdgesBase : public O_Instanced {
public:
    struct Pos {
        engine::Vector3 p1, p2;
    };
    void StartAdding() override;
    void Add(engine::Vector3 p1, engine::Vector3 p2) // too short a one is left out
    {
        const engine::Vector3 along = p2 - p1;
        const float length2 = glm::dot(along, along);
        if (length2 > 1e-10f && length2 <= std::numeric_limits<float>::max())
            positions.push_back({p1, p2});
    }
    void Add(const Vector3d& p1, const Vector3d& p2)
    {
        Add(engine::Vector3(p1), engine::Vector3(p2));
    }
    void SerializeOverlay(ISerialization& ser) override;
    void DeserializeOverlay(IDeserialization& deser, engine::Vector3 scale) override;

protected:
    virtual engine::Ref<engine::Material> GetStandardMat(engine::Color col) const = 0;
    std::vector<Pos> positions;
};

class O_InstancedEdges : public O_InstancedEdgesBase { // one pixel wide
public:
    void DuplicateToBlinkAfterAccept(OverlayList& ovlist, ExecuteOp& execute_op) override;

protected:
    engine::Ref<engine::Material> GetStandardMat(engine::Color col) const override;
    engine::Ref<engine::Mesh> GetMesh() override;
    void GetMatrices(std::vector<engine::Matrix4x4>& places) const override;
};
class O_InstancedCylinders : public O_InstancedEdges { // 3 mm in the world
public:
    float relative_thickness = 1; // until StartAdding; on other people's headsets always 1

    void StartAdding() override;

protected:
    engine::Ref<engine::Mesh> GetMesh() override;
    void GetMatrices(std::vector<engine::Matrix4x4>& places) const override;
};

// Some pixels wide at any distance. Its points lie in GPU buffers, which are written after a change
// only; a kernel projects them for each camera.
class O_InstancedThickEdges : public O_InstancedEdgesBase {
public:
    static constexpr size_t BATCH_SIZE = 16000; // edges

    void StartAdding() override;
    void DrawMeshes(engine::Camera& camera) override;
    void FreeResources() override;

protected:
    engine::Ref<engine::Material> GetStandardMat(engine::Color col) const override;

private:
    struct Batch {
        engine::Owned<engine::GpuBuffer> points, projected; // two an edge
    };
    void Record();

    std::vector<Batch> batches;
    engine::Owned<engine::CommandBuffer> commands;
    engine::Owned<engine::GpuBuffer> place; // the matrix of this object
    std::vector<engine::Ref<engine::Camera>> activated_cameras;
    bool up_to_date = false;
};

class O_InstancedFaces : public O_Instanced {
public:
    struct Pos {
        engine::Vector3 p1, p2, p3;
    };
    void StartAdding() override { positions.clear(); }
    void Add(engine::Vector3 p1, engine::Vector3 p2, engine::Vector3 p3);
    void DuplicateToBlinkAfterAccept(OverlayList& ovlist, ExecuteOp& execute_op) override;
    void SerializeOverlay(ISerialization& ser) override;
    void DeserializeOverlay(IDeserialization& deser, engine::Vector3 scale) override;

protected:
    engine::Ref<engine::Mesh> GetMesh() override;
    void GetMatrices(std::vector<engine::Matrix4x4>& places) const override;

private:
    std::vector<Pos> positions;
};

// Selected faces: many and mostly unchanged. What is added is compared with what was there, and
// sent to the GPU from the first difference on.
class O_InstancedSelFaces : public O_Instanced {
public:
    static constexpr size_t BATCH_SIZE = 2730; // triangles

    void StartAdding() override;
    void Add(engine::Vector3 p1, engine::Vector3 p2, engine::Vector3 p3)
    {
        auto near = [](engine::Vector3 a, engine::Vector3 b) {
            return glm::dot(a - b, a - b) < 1e-10f;
        };
        if (old_left == 0 || !near(old[0], p1) || !near(old[1], p2) || !near(old[2], p3))
            return AddOther(p1, p2, p3);
        old += 3;
        --old_left;
        added += 3;
    }
    void DrawMeshes(engine::Camera& camera) override;
    void FreeResources() override;
    void SerializeOverlay(ISerialization& ser) override;
    void DeserializeOverlay(IDeserialization& deser, engine::Vector3 scale) override;

private:
    void AddOther(engine::Vector3 p1, engine::Vector3 p2, engine::Vector3 p3);
    void FillLastBatch();

    std::vector<engine::Owned<engine::Mesh>> batches; // all full: with what was added, then nothing
    size_t added = 0;                                 // vertices of this pass
    const engine::Vector3* old = nullptr;             // what may come again next
    size_t old_left = 0;                              // triangles from there to the batch's end
    std::optional<size_t> found_difference;           // the first batch that the GPU has otherwise
};

class O_InstancedBoxEdges : public O_Instanced {
public:
    void StartAdding() override { positions.clear(); }
    void Add(const NotAlignedBounds& nabounds);
    void SerializeOverlay(ISerialization& ser) override;
    void DeserializeOverlay(IDeserialization& deser, engine::Vector3 scale) override;

protected:
    engine::Ref<engine::Mesh> GetMesh() override;
    void GetMatrices(std::vector<engine::Matrix4x4>& places) const override;

private:
    std::vector<NotAlignedBounds> positions;
};

BOOST_DESCRIBE_STRUCT(O_Instanced, (Overlay), (material, receiveShadows))
BOOST_DESCRIBE_STRUCT(O_InstancedEdgesBase, (O_Instanced), ())
BOOST_DESCRIBE_STRUCT(O_InstancedEdges, (O_InstancedEdgesBase), ())
BOOST_DESCRIBE_STRUCT(O_InstancedCylinders, (O_InstancedEdges), (relative_thickness))
BOOST_DESCRIBE_STRUCT(O_InstancedThickEdges, (O_InstancedEdgesBase), ())
BOOST_DESCRIBE_STRUCT(O_InstancedFaces, (O_Instanced), ())
BOOST_DESCRIBE_STRUCT(O_InstancedSelFaces, (O_Instanced), ())
BOOST_DESCRIBE_STRUCT(O_InstancedBoxEdges, (O_Instanced), ())
