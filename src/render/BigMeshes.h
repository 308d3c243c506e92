#pragma once
// The model as a few big meshes: this is the renderer's half that the geometry thread works with.
// Each visible face is appended to a big mesh that has its pair of materials; Th_Flush hands what
// has changed to the main thread, which uploads it before the first camera of the next frame culls.
//
// What begins with Th_ runs on the geometry thread. The geometry and the renderer own this
// together, since either may end first.

#include <unordered_map>

#include "geometry/DrawnName.h"
#include "render/BigMesh.h"
#include "render/ProfileBlocks.h"
#include "render/StemPacker.h"

class BigMeshes {
public:
    BigMeshes();

    // A mesh with so many vertices takes no more faces, and shortly before no more pairs of
    // materials. Shaders read vertices as texels, of which some devices reach 65,536 only. To be
    // said before the first face.
    void KeepMeshesWithin(int buffer_texels);

    // So many faces and edges come now.
    void Th_StartLoad(size_t count);

    // ── One face: these in order, Th_AddVertex once a vertex ──
    void Th_StartAddFace(engine::Vector3 normal, const std::shared_ptr<HSMaterial>& front,
                         const std::shared_ptr<HSMaterial>& back, unsigned face_flags, int zshift);
    void Th_AddVertex(engine::Vector3 position, engine::Vector3 normal);
    // 3 numbers of vertices a triangle. `reversed`: the face is placed mirrored.
    void Th_AddTriangulation(std::span<const int> triangulation, bool reversed,
                             std::span<const VisibleEdge> visible_edges);
    // From a position to (u, v, q); none: the frame of the nearest default normal.
    void Th_AddTextureCoord(const std::optional<engine::Matrix4x4>& front_uvq,
                            const std::optional<engine::Matrix4x4>& back_uvq);
    DrawnName Th_FaceComplete(); // none when nothing of the face can be drawn

    DrawnName Th_AddEdge(engine::Vector3 v1, engine::Vector3 v2, EdgeColor color);

    void Th_Remove(DrawnName name) { th_bigmeshes[name.mesh]->adder->Remove(name.number); }
    void Th_HideTemporarily(DrawnName name)
    {
        th_bigmeshes[name.mesh]->adder->HideTemporarily(name.number);
    }
    void Th_UnhideAll();
    void Th_SetAnimation(DrawnName name, uint8_t animation);
    // Everything changed since the last flush is drawn from the next upload on.
    void Th_Flush();
    // Never empty lists: one zero point, one triangle and one line of it stand for nothing.
    void Th_ExtractMeshMinimal(std::span<const DrawnName> names,
                               std::vector<engine::Vector3>& out_vectors,
                               std::vector<int>& out_triangles, std::vector<int>& out_stems) const;

    // ── Materials that faces must give up ──
    void Th_ReplaceMaterialsStart(const std::set<std::shared_ptr<HSMaterial>>& old);
    bool Th_RemoveFaceIfReplacedMaterial(DrawnName name); // true: it had one, and is removed
    void Th_ReplaceMaterialsDone();

    MaterialPair& Th_BuildMaterialPair(const std::shared_ptr<HSMaterial>& m1,
                                       const std::shared_ptr<HSMaterial>& m2, int face_flags);

    // ── Hand-over; any thread ──
    void Flush();                    // upload at the next pre-cull
    void MaterialsHaveBeenUpdated(); // and build the tables of materials anew
    bool WaitingToFlush() const;

    // Guards the list of meshes (which only the geometry thread changes), their material pairs and
    // textures, and the two flags.
    mutable std::mutex updates_lock;
    std::vector<std::shared_ptr<MeshInfo>> th_bigmeshes; // 0: the standalone edges
    bool must_flush = false, must_refresh_all_materials = false;

    std::atomic<bool> pending_updates = false; // the main thread has something to do
    std::atomic<int> intermediate_auto_flush = 0;
    ProfileBlocks profiles;

    static uint32_t PackNormal(engine::Vector3 normal);
    static int GuessZShifts(uint32_t counter); // 3 to 28, neighbouring counters far apart

private:
    int stop_adding_anything = 4'000'000, stop_adding_matpairs = 3'600'000; // vertices

    struct TwoMats { // the same in either order
        const HSMaterial *m1, *m2;
        int flags;
        bool operator==(const TwoMats& other) const;
    };
    struct HashTwoMats {
        size_t operator()(const TwoMats& key) const;
    };
    // Pairs that take new faces. Each pair owns the materials of its key.
    std::unordered_map<TwoMats, MaterialPair*, HashTwoMats> mat_pairs;
    int round_robin_install_matpair = 0;

    struct AddFace { // the face being added
        AddRemoveFaces* adder = nullptr;
        bool reversed = false; // its front material is the second of the pair
        bool textured = false;
        uint32_t packed = 0;
        uint16_t mesh_index = 0;
        int base_vertex = 0, base_triangles = 0;
        int rnorm = 0;
        uint32_t normal_flags = 0;
        engine::Vector3 last_normal{0}; // most faces have one normal for all vertices
        uint32_t last_normal_word = 0;
    } af;
    size_t load = 0, loaded = 0; // faces and edges of the group at hand
    StemPacker stem_packer;
    std::vector<int> triangulation;  // kept for its memory
    std::vector<uint8_t> edge_flags; // of each corner of it

    class VertexColorComputer;
    void AddTriangle(int a, int b, int c, bool flip);
    MeshInfo& FindMeshFor(const HSMaterial& first, const HSMaterial& second, TransparentSides kind);
    void RemoveMaterialPair(MeshInfo& mesh, MaterialPair& pair);
    void StopAddingToBigmesh(uint16_t mesh_index);
    void Th_TriggerFacesAdded();
};
