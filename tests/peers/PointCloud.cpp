#include "peers/PointCloud.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <deque>
#include <filesystem>
#include <memory>
#include <random>

#include "peers/Models.h"

namespace peers {

CloudFiles CloudFolder(const std::string& folder)
{
    return [folder](const std::string& name) {
        const auto file = std::filesystem::path(folder) / name;
        return std::filesystem::is_regular_file(file) ? ReadFile(file) : Bytes();
    };
}

CloudFiles Served(StoredCloud files)
{
    auto shared = std::make_shared<const StoredCloud>(std::move(files));
    return [shared](const std::string& name) {
        auto found = shared->find(name);
        return found == shared->end() ? Bytes() : found->second;
    };
}

Bytes PointFile(const std::vector<CloudPoint>& points)
{
    Bytes file;
    file.reserve(points.size() * 16);
    for (const CloudPoint& point : points) {
        for (const uint32_t value : {point.x, point.y, point.z})
            for (int shift = 0; shift < 32; shift += 8)
                file.push_back(uint8_t(value >> shift));
        for (const int shift : {16, 8, 0})
            file.push_back(uint8_t(point.rgb >> shift));
        file.push_back(0);
    }
    return file;
}

// ── Dots on faces ──

namespace {

constexpr double SCALE = 0.001; // metres
constexpr int STEP = 2;         // levels of nodes in a file, and in a folder

struct Dot {
    Point at;
    uint32_t rgb;
};

Point Cross(Point a, Point b)
{
    return {a.y * b.z - a.z * b.y, a.z * b.x - a.x * b.z, a.x * b.y - a.y * b.x};
}
double Dotted(Point a, Point b)
{
    return a.x * b.x + a.y * b.y + a.z * b.z;
}
double Length(Point a)
{
    return std::sqrt(Dotted(a, a));
}

struct Triangle {
    Point a, ab, ac;
    const PaintedFace* face;
    double area;
};

bool IsInside(const Loop& convex, Point p)
{
    bool left = false, right = false;
    const Point normal = Cross(convex[1] - convex[0], convex[2] - convex[0]);
    for (size_t i = 0; i < convex.size(); i++) {
        const Point from = convex[i], to = convex[(i + 1) % convex.size()];
        (Dotted(Cross(to - from, p - from), normal) > 0 ? left : right) = true;
    }
    return !(left && right);
}

std::vector<Dot> Sprinkle(int count)
{
    const std::vector<PaintedFace> faces = TownFaces();
    std::vector<Triangle> triangles;
    std::vector<double> areas;
    for (const PaintedFace& face : faces) {
        const Loop& border = face.loops.at(0);
        for (size_t i = 2; i < border.size(); i++) {
            const Point ab = border[i - 1] - border[0], ac = border[i] - border[0];
            triangles.push_back({border[0], ab, ac, &face, Length(Cross(ab, ac)) / 2});
            areas.push_back(triangles.back().area);
        }
    }
    std::mt19937 random;
    std::discrete_distribution<size_t> choose(areas.begin(), areas.end());
    std::uniform_real_distribution<double> unit(0, 1);
    std::vector<Dot> dots;
    dots.reserve(size_t(count));
    while (int(dots.size()) < count) {
        const Triangle& on = triangles[choose(random)];
        double u = unit(random), v = unit(random);
        if (u + v > 1) {
            u = 1 - u;
            v = 1 - v;
        }
        const Point at = on.a + on.ab * u + on.ac * v;
        const auto& loops = on.face->loops;
        if (std::none_of(loops.begin() + 1, loops.end(),
                         [&](const Loop& hole) { return IsInside(hole, at); }))
            dots.push_back({at, on.face->rgb});
    }
    return dots;
}

// ── The octree ──

struct Branch {
    std::string name;
    Point low;
    double size = 0;
    uint32_t points = 0;
    std::array<std::unique_ptr<Branch>, 8> children;
};

std::string FolderOf(const std::string& name)
{
    std::string folder = "data/r/";
    for (size_t at = 0; at + STEP <= name.size(); at += STEP)
        folder += name.substr(at, STEP) + "/";
    return folder + "r" + name;
}

void Build(Branch& branch, std::vector<Dot> dots, StoredCloud& files)
{
    constexpr int CELLS = 64;
    constexpr size_t DEEPEST = 20; // dots in one place are never parted
    std::vector<bool> taken(CELLS * CELLS * CELLS);
    std::vector<CloudPoint> kept;
    std::array<std::vector<Dot>, 8> handed_down;
    const double half = branch.size / 2;
    for (const Dot& dot : dots) {
        const Point from_low = dot.at - branch.low;
        auto cell = [&](double along) {
            return std::clamp(int(along / branch.size * CELLS), 0, CELLS - 1);
        };
        const size_t at =
            size_t((cell(from_low.x) * CELLS + cell(from_low.y)) * CELLS + cell(from_low.z));
        if (!taken[at] || branch.name.size() == DEEPEST) {
            taken[at] = true;
            auto whole = [](double metres) { return uint32_t(std::lround(metres / SCALE)); };
            kept.push_back({whole(from_low.x), whole(from_low.y), whole(from_low.z), dot.rgb});
        } else {
            handed_down[(from_low.x >= half) * 4 + (from_low.y >= half) * 2 + (from_low.z >= half)]
                .push_back(dot);
        }
    }
    dots = {};
    branch.points = uint32_t(kept.size());
    files[FolderOf(branch.name) + ".bin"] = PointFile(kept);
    for (int k = 0; k < 8; k++)
        if (!handed_down[k].empty()) {
            auto& child = branch.children[k] = std::make_unique<Branch>();
            child->name = branch.name + char('0' + k);
            child->size = half;
            child->low = branch.low + Point{k & 4 ? half : 0, k & 2 ? half : 0, k & 1 ? half : 0};
            Build(*child, std::move(handed_down[k]), files);
        }
}

// A file describes its node and STEP levels below it. What has children on the last of these has a
// file of its own.
void WriteHierarchy(const Branch& first, StoredCloud& files)
{
    Bytes file;
    std::deque<const Branch*> next{&first};
    while (!next.empty()) {
        const Branch& branch = *next.front();
        next.pop_front();
        const bool is_last = branch.name.size() == first.name.size() + STEP;
        uint8_t mask = 0;
        for (int k = 0; k < 8; k++)
            if (branch.children[k]) {
                mask |= uint8_t(1 << k);
                if (!is_last)
                    next.push_back(branch.children[k].get());
            }
        file.push_back(mask);
        for (int shift = 0; shift < 32; shift += 8)
            file.push_back(uint8_t(branch.points >> shift));
        if (is_last && mask)
            WriteHierarchy(branch, files);
    }
    files[FolderOf(first.name) + ".hrc"] = std::move(file);
}

Json BoxOf(Point low, Point high)
{
    return {{"lx", low.x},  {"ly", low.y},  {"lz", low.z},
            {"ux", high.x}, {"uy", high.y}, {"uz", high.z}};
}

} // namespace

StoredCloud MakeCloud(int points)
{
    std::vector<Dot> dots = Sprinkle(points);
    Point low = dots.at(0).at, high = low;
    for (const Dot& dot : dots) {
        low = {std::min(low.x, dot.at.x), std::min(low.y, dot.at.y), std::min(low.z, dot.at.z)};
        high = {std::max(high.x, dot.at.x), std::max(high.y, dot.at.y), std::max(high.z, dot.at.z)};
    }
    const Point size = high - low;
    Branch root;
    root.low = low;
    root.size = std::max({size.x, size.y, size.z});

    StoredCloud files;
    Build(root, std::move(dots), files);
    WriteHierarchy(root, files);
    const std::string text = Json{
        {"version", "1.7"},
        {"octreeDir", "data"},
        {"points", points},
        {"boundingBox", BoxOf(low, low + Point{1, 1, 1} * root.size)},
        {"tightBoundingBox", BoxOf(low, high)},
        {"pointAttributes", {"POSITION_CARTESIAN", "COLOR_PACKED"}},
        {"spacing", root.size / 64},
        {"scale", SCALE},
        {"hierarchyStepSize",
         STEP}}.dump();
    files["cloud.js"] = Bytes(text.begin(), text.end());
    return files;
}

} // namespace peers
