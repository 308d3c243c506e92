/*
 * Makes a ball of random dots and gives it to each icon's MeshHolder. The mesh sits in a RunState,
 * so icons share one instead of building their own.
 */
#include "pointcloud/PointCloudIcon.h"

#include <numeric>
#include <random>

#include "core/RunState.h"
#include "engine/scene/Template.h"

using namespace engine;

ENGINE_COMPONENT(PointCloudIcon)

namespace {

constexpr int nbPoints = 600; // more would run together

Vector3 OnUnitSphere(std::mt19937& random)
{
    auto one = [&] { return float(random()) / float(std::mt19937::max()); };
    // Bands of equal height on a sphere have equal areas, so an even choice of height spreads the
    // dots evenly. Height 0.6 leaves a radius of 0.8.
    const float height = 2 * one() - 1, turn = glm::two_pi<float>() * one();
    const float radius = std::sqrt(1 - height * height);
    return {radius * std::cos(turn), height, radius * std::sin(turn)};
}

struct Ball {
    Owned<Mesh> mesh = Owned(Mesh::Create("Ball of dots")); // diameter 1
    Ball()
    {
        // The default seed gives the same ball each time.
        std::mt19937 random;
        for (int i = 0; i < nbPoints; ++i) {
            Vector3 point = 0.5f * OnUnitSphere(random);
            // The product is negative in four of the eight parts. Turning x round moves such a dot
            // into one of the other four, so none of the 600 is lost.
            if (point.x * point.y * point.z < 0)
                point.x = -point.x;
            mesh->vertices.push_back(point);
        }
        std::vector<uint32_t> indices(nbPoints);
        std::iota(indices.begin(), indices.end(), 0);
        mesh->sub_meshes = {{Topology::Points, std::move(indices)}};
        mesh->ComputeBounds();
        mesh->Changed();
    }
};
RunState<Ball> ball;

} // namespace

void PointCloudIcon::OnStart()
{
    object->Get<MeshHolder>()->mesh = ball->mesh.Get();
}
