/*
 * Builds the mesh of a colour solid: hue runs around the upright axis, brightness upwards, and a
 * hole runs down the middle. The index lists depend only on the grid, so moving the marker or the
 * brightness needs just FillVertices again. Both halves rely on the vertex numbers laid down in
 * the constants, and line_to.y is the height at which the solid is cut off.
 */
#include "painting/ColorSolid.h"

using namespace engine;

namespace {

constexpr int WIDTH = 60, HEIGHT = 15; // columns around the axis, rows up along it
// Each point of the grid has two vertices: one of the whole shell, and one of the shell that ends
// at the current brightness.
constexpr int ROW = 2 * WIDTH, CUT = 1, TOP = ROW * HEIGHT;
// With this grid ROW is 120 and TOP 1800, so the marker is vertex 1920, its line's end 1921, and
// the ring takes 1922 to 1981.
constexpr int MARKER = ROW * (HEIGHT + 1), LINE_TO = MARKER + 1, RING = MARKER + 2; // of the hole
constexpr int VERTICES = RING + WIDTH;

int Next(int column)
{
    return (column + 1) % WIDTH;
}
int Previous(int column)
{
    // WIDTH is added first because the remainder of -1 would be negative; column 0 gives 59.
    return (column + WIDTH - 1) % WIDTH;
}

using Indices = std::vector<uint32_t>;
void Add(Indices& indices, std::initializer_list<int> vertices)
{
    indices.insert(indices.end(), vertices.begin(), vertices.end());
}

Indices Inside()
{
    Indices inside;
    for (int row = 0; row < HEIGHT; ++row)
        for (int column = 0; column < WIDTH; ++column) {
            const int a = ROW * row + 2 * column, b = ROW * row + 2 * Next(column);
            // Two triangles for each cell of the whole shell. They run the opposite way round from
            // those in Outside, so that this shell faces inwards.
            Add(inside, {a, b, a + ROW, b, b + ROW, a + ROW});
        }
    for (int column = 0; column < WIDTH; ++column) { // the wall of the hole
        const int b = CUT + 2 * column, b_before = CUT + 2 * Previous(column);
        const int g = RING + column, g_before = RING + Previous(column);
        Add(inside, {b_before, b, g_before, g_before, b, g});
    }
    // Closes the bottom with a fan from vertex 0: 58 triangles for 60 columns. The step of 2 skips
    // the vertices of the cut shell.
    for (int k = 4; k < ROW; k += 2)
        Add(inside, {0, k, k - 2});
    return inside;
}

Indices Outside()
{
    Indices outside;
    for (int row = 0; row < HEIGHT; ++row)
        for (int column = 0; column < WIDTH; ++column) {
            const int a = CUT + ROW * row + 2 * column, b = CUT + ROW * row + 2 * Next(column);
            Add(outside, {a, a + ROW, b, a + ROW, b + ROW, b});
        }
    for (int k = CUT + 4; k < ROW; k += 2)
        Add(outside, {CUT, k - 2, k});
    return outside;
}

Indices Lid()
{
    Indices lid;
    for (int column = 0; column < WIDTH; ++column) {
        // The cut shell's top row lies at the current brightness, as does the ring, so the lid
        // between them is level.
        const int b = TOP + CUT + 2 * column, b_before = TOP + CUT + 2 * Previous(column);
        const int g = RING + column, g_before = RING + Previous(column);
        Add(lid, {b_before, g_before, b, g_before, g, b});
    }
    return lid;
}

Indices Lines()
{
    constexpr int BETWEEN_MERIDIANS = 10;
    Indices lines;
    for (int column = 0; column < WIDTH; ++column) {
        const int before = Previous(column);
        Add(lines, {TOP + CUT + 2 * before, TOP + CUT + 2 * column});
        Add(lines, {TOP + 2 * before, TOP + 2 * column});
        Add(lines, {RING + before, RING + column});
    }
    // Every tenth column gives six meridians, drawn down the whole shell and across the lid.
    for (int column = 0; column < WIDTH; column += BETWEEN_MERIDIANS) {
        Add(lines, {TOP + CUT + 2 * column, RING + column});
        for (int row = 0; row < HEIGHT; ++row)
            Add(lines, {2 * column + ROW * row, 2 * column + ROW * (row + 1)});
    }
    return lines;
}

} // namespace

float color_solid::Radius(float value)
{
    // A quarter circle: 0 at value 0, about 0.87 at 0.5 and 1 at 1. The value has to stay between
    // 0 and 2, or the root has no real result.
    return std::sqrt(1 - (1 - value) * (1 - value));
}

void color_solid::FillIndices(Mesh& mesh)
{
    mesh.sub_meshes = {{Topology::Triangles, Inside()},
                       {Topology::Triangles, Outside()},
                       {Topology::Triangles, Lid()},
                       {Topology::Lines, Lines()},
                       {Topology::Lines, {MARKER, LINE_TO}}};
}

void color_solid::FillVertices(Mesh& mesh, Vector3 marker, Vector3 line_to)
{
    mesh.vertices.resize(VERTICES);
    mesh.normals.resize(VERTICES);
    mesh.uv.resize(VERTICES);
    auto set = [&](int vertex, Vector3 place, Vector3 normal, Vector3 hsv) {
        mesh.vertices[size_t(vertex)] = place;
        mesh.normals[size_t(vertex)] = normal;
        mesh.uv[size_t(vertex)] = Vector4(hsv, 0);
    };
    constexpr Vector3 UP{0, 1, 0};
    for (int column = 0; column < WIDTH; ++column) {
        const float hue = float(column) / WIDTH, turn = hue * glm::two_pi<float>();
        const float x = std::cos(turn), z = std::sin(turn);
        for (int row = 0; row <= HEIGHT; ++row) {
            const int vertex = ROW * row + 2 * column;
            const float c = float(row) / HEIGHT, whole = Radius(c) + CENTRAL_HOLE;
            set(vertex, {x * whole, c, z * whole}, {-x * whole, -c - 1, -z * whole},
                row > 0 ? Vector3(hue, 1, c) : Vector3(hue, 0.2f, 0.19f));
            // Rows above the current brightness fall together on the cut: at 0.5, rows 8 to 15 all
            // lie at that height. Their triangles become flat, and the index lists can stay as
            // they are.
            const float y = std::min(c, line_to.y), cut = Radius(y) + CENTRAL_HOLE;
            set(vertex + CUT, {x * cut, y, z * cut}, {x * cut, y - 1, z * cut}, {hue, 1, y});
        }
        set(RING + column, {x * CENTRAL_HOLE, line_to.y, z * CENTRAL_HOLE}, UP, {0, 0, line_to.y});
    }
    set(MARKER, marker, UP, Vector3(0));
    set(LINE_TO, line_to, UP, Vector3(0));
    mesh.ComputeBounds();
}
