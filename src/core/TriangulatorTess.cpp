#include "core/TriangulatorTess.h"

#include <cmath>
#include <cstdint>
#include <exception>
#include <limits>
#include <new>

#include <GL/glu.h>

#include "core/CheckFinite.h"
#include "engine/frame/Log.h"

// Drives the tessellator of the GL utility library, which needs no graphics context.
struct TriangulatorTess::Tessellator {
    struct Vertex {
        Vector3d position;
        int place = -1; // in the result; -1: no triangle uses it
    };

    GLUtesselator* handle = gluNewTess();
    std::vector<Vertex> vertices; // the corners, then the points where loops cross
    GLenum kind = 0; // of the piece that is being received: a fan, a strip or triangles
    std::vector<int> piece;
    FaceTriangulation result;
    std::exception_ptr failure; // from a callback: it mustn't fly through the library

    Tessellator()
    {
        if (!handle)
            throw std::bad_alloc();
        Connect<&Tessellator::Begin>(GLU_TESS_BEGIN_DATA);
        Connect<&Tessellator::Corner>(GLU_TESS_VERTEX_DATA);
        Connect<&Tessellator::End>(GLU_TESS_END_DATA);
        Connect<&Tessellator::Combine>(GLU_TESS_COMBINE_DATA);
        Connect<&Tessellator::Error>(GLU_TESS_ERROR_DATA);
    }
    ~Tessellator() { gluDeleteTess(handle); }
    Tessellator(const Tessellator&) = delete;

    FaceTriangulation Run(const Vector3d& normal, std::span<const Loop> loops)
    {
        vertices.clear();
        for (const Loop& loop : loops)
            for (const Vector3d& corner : loop)
                vertices.push_back({corner});
        const size_t corners = vertices.size();
        result = {};
        failure = nullptr;

        // Against the normal: triangles are to turn clockwise as seen from the face's front.
        gluTessNormal(handle, -normal.x, -normal.y, -normal.z);
        gluTessBeginPolygon(handle, this);
        size_t next = 0;
        for (const Loop& loop : loops) {
            gluTessBeginContour(handle);
            for (Vector3d corner : loop)
                gluTessVertex(handle, &corner.x, Name(next++));
            gluTessEndContour(handle);
        }
        gluTessEndPolygon(handle);
        if (failure)
            std::rethrow_exception(failure);

        for (size_t i = 0; i < corners && !result.v_list.empty(); ++i)
            result.v_map.push_back(vertices[i].place >= 0 ? vertices[i].place
                                                          : Nearest(vertices[i].position));
        return std::move(result);
    }

private:
    // Vertices go through the library as their number + 1, since a null pointer means none there.
    static void* Name(size_t vertex) { return reinterpret_cast<void*>(vertex + 1); }
    static size_t Number(void* name) { return reinterpret_cast<uintptr_t>(name) - 1; }

    template <auto method>
    void Connect(GLenum event)
    {
        Connect<method>(event, method);
    }
    template <auto method, class... Args>
    void Connect(GLenum event, void (Tessellator::*)(Args...))
    {
        void (*callback)(Args..., void*) = [](Args... args, void* self) {
            auto* tess = static_cast<Tessellator*>(self);
            try {
                (tess->*method)(args...);
            } catch (...) {
                tess->failure = std::current_exception();
            }
        };
        gluTessCallback(handle, event, reinterpret_cast<_GLUfuncptr>(callback));
    }

    void Begin(GLenum begun)
    {
        kind = begun;
        piece.clear();
    }

    void Corner(void* name)
    {
        Vertex& vertex = vertices[Number(name)];
        if (vertex.place < 0) {
            vertex.place = static_cast<int>(result.v_list.size());
            result.v_list.emplace_back(vertex.position);
        }
        piece.push_back(vertex.place);
    }

    void End()
    {
        const int step = kind == GL_TRIANGLES ? 3 : 1;
        for (size_t i = 0; i + 2 < piece.size(); i += step) {
            int a = piece[kind == GL_TRIANGLE_FAN ? 0 : i], b = piece[i + 1];
            if (kind == GL_TRIANGLE_STRIP && i % 2 != 0)
                std::swap(a, b);
            result.triangulation.insert(result.triangulation.end(), {a, b, piece[i + 2]});
        }
    }

    // Where corners coincide, the first of them serves for all. Where edges cross there is a new
    // one.
    void Combine(GLdouble* position, void** merged, GLfloat*, void** combined)
    {
        const Vector3d at{position[0], position[1], position[2]};
        *combined = merged[0];
        for (int i = 0; i < 4 && merged[i]; ++i)
            if (vertices[Number(merged[i])].position == at) {
                *combined = merged[i];
                return;
            }
        vertices.push_back({at});
        *combined = Name(vertices.size() - 1);
    }

    void Error(GLenum code)
    {
        if (code == GLU_OUT_OF_MEMORY)
            throw std::bad_alloc();
        throw std::runtime_error("tessellator error " + std::to_string(code));
    }

    int Nearest(const Vector3d& corner) const
    {
        const engine::Vector3 p(corner);
        int nearest = 0;
        float least = std::numeric_limits<float>::infinity();
        for (size_t i = 0; i < result.v_list.size(); ++i) {
            const engine::Vector3 way = result.v_list[i] - p;
            if (const float distance2 = glm::dot(way, way); distance2 <= least) {
                least = distance2;
                nearest = static_cast<int>(i);
            }
        }
        return nearest;
    }
};

TriangulatorTess::TriangulatorTess() : tess(std::make_unique<Tessellator>()) {}
TriangulatorTess::~TriangulatorTess() = default;
TriangulatorTess::TriangulatorTess(TriangulatorTess&&) noexcept = default;

std::optional<FaceTriangulation> TriangulatorTess::TriangulateFace(const Vector3d& normal,
                                                                   std::span<const Loop> loops)
{
    bool finite = std::isfinite(normal.sqrMagnitude());
    for (const Loop& loop : loops)
        for (const Vector3d& corner : loop)
            finite =
                finite && CheckFinite::IsFinite(engine::Vector3(corner)); // as it is handed out
    if (finite)
        if (FaceTriangulation face = tess->Run(normal, loops); !face.triangulation.empty())
            return face;
    engine::Log::Warning("IGNORED INVALID FACE");
    return std::nullopt;
}
