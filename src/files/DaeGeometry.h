#pragma once
// The faces, loose edges or strokes of one definition, on their way into a COLLADA document. Points
// are in metres on the desktop's axes, Z up.

#include <map>
#include <set>
#include <string>
#include <vector>

#include <boost/unordered/unordered_flat_map.hpp>

#include "core/OrderedMap.h"
#include "files/DaeTexture.h"
#include "files/XmlWriter.h"
#include "wire/QCommand.h"
#include "wire/QEntity.h"

namespace dae {

// What a side is painted with: a material's index, or one of these.
enum MaterialCode : int {
    EDGE_MAT = -3,
    DEFAULT_FRONT_MAT = -2,
    DEFAULT_BACK_MAT = -1, // isn't written at all
    NOTE_MAT = 0x40000000, // with the 24 bits of a stroke's colour
};
std::string MaterialName(int code, const std::string& prefix);

// Names what others refer to.
class Ids {
public:
    std::string Next() { return "ID" + std::to_string(++last); }

private:
    int last = 0;
};

class Geometry {
public:
    // Materials beyond `material_count` count as none. BadRecord for a damaged payload.
    void ReadEntities(const QCommand& setentities, const EditFrame& frame, int material_count);
    // A picture that stands in the model, in inches, with its lower left corner at the origin.
    void AddPicture(int material, double width, double height);
    // From point to point; `points`: three coordinates each.
    void SetPoints(std::span<const double> points)
    {
        positions.assign(points.begin(), points.end());
    }
    void AddLine(int material, int from, int to);

    bool IsEmpty() const { return positions.empty(); }
    bool HasTextureCoordinates() const { return !texcoords.empty(); }
    std::set<int> Materials() const;
    void Write(XmlWriter& xml, Ids& ids, const std::string& id) const;

private:
    struct Edge {
        Vector3d pos1, pos2;
        bool hidden = false, used_in_face = false, smooth = false;
        Vector3d normal1, normal2;
    };
    struct Corner {
        Vector3d point, normal;
        Vector2d front, back; // texture coordinates
    };
    using Loop = std::vector<Corner>;
    void ReadEdges(std::span<const uint8_t> payload);
    void ReadFace(QEntity& entity, const EditFrame& frame, int material_count);
    Loop ReadLoop(const std::vector<int>& edge_ids, const Vector3d& normal, const Matrix4x4d& front,
                  const Matrix4x4d& back);
    void AddSides(const std::vector<Loop>& loops, int front_mat, int back_mat);
    void AddSide(const std::vector<Loop>& loops, int material, bool is_back);
    int AddCorners(const Loop& loop, bool is_back); // the first one's index
    void AddLooseEdges();
    static std::string WriteSource(XmlWriter& xml, Ids& ids, std::span<const double> numbers,
                                   std::string_view components);

    std::vector<Edge> edges;
    boost::unordered_flat_map<int, size_t> edge_places; // by id

    // What is written
    std::vector<double> positions, normals, texcoords;
    struct Sides { // without holes
        std::vector<int> counts, corners;
    };
    using Polygon = std::vector<std::vector<int>>; // the outline, then its holes
    OrderedMap<int, Sides> polylists;
    OrderedMap<int, std::vector<Polygon>> polygons;
    std::map<int, std::vector<int>> lines; // two corners each
};

} // namespace dae
