/*
 * Does the arithmetic on boxes, reads "cloud.js" and gives nodes their points. ReadFromJson takes
 * each value through small helpers that throw BadRecord with the reason, so a caller gets a
 * complete description or none. Boxes change from Z up to Y up as they are read, and later code
 * relies on that. SetPoints counts the points by eighths before it publishes them as const.
 */
#include "pointcloud/Node.h"

#include <algorithm>
#include <cmath>
#include <stdexcept>

#include "engine/platform/Json.h"
#include "engine/platform/Numbers.h"

using namespace engine;

// ── Boxes ──

Bounds BoundingBox::GetBoundsObject() const
{
    // Subtracts in double precision and rounds only the results. Near 500000 single precision has
    // steps of about 0.03, which would spoil the size of a small box.
    return {Vector3(Center()), Vector3(Size()) * 0.5f};
}

void BoundingBox::SwitchYZ()
{
    // Both corners change together, so lower stays lower: 0/1/2;3/4/5 becomes 0/2/1;3/5/4.
    std::swap(ly, lz);
    std::swap(uy, uz);
}

void BoundingBox::MoveToOrigin()
{
    // A size of 4/2/6 gives the corners -2/-1/-3 and 2/1/3.
    const Vector3d size = Size(), low = -(size / 2);
    *this = {low, low + size};
}

void BoundingBox::MoveAlong(const Vector3d& way)
{
    *this = {Min() + way, Max() + way};
}

// Start from a real box: a default one is the point 0/0/0, which would stay inside the result.
void BoundingBox::Include(const BoundingBox& other)
{
    *this = {std::min(lx, other.lx), std::min(ly, other.ly), std::min(lz, other.lz),
             std::max(ux, other.ux), std::max(uy, other.uy), std::max(uz, other.uz)};
}

std::string BoundingBox::ToString() const
{
    return "BoundingBox: [" + NumberText(lx) + "/" + NumberText(ly) + "/" + NumberText(lz) + ";" +
           NumberText(ux) + "/" + NumberText(uy) + "/" + NumberText(uz) + "]";
}

// ── "cloud.js" ──

namespace {

const JsonValue& Needed(const JsonValue& all, const std::string& key)
{
    const JsonValue* value = all.Find(key);
    // A key that is there but null counts as missing.
    if (!value || value->IsNull())
        throw BadRecord("cloud.js lacks \"" + key + "\"");
    return *value;
}

double Finite(const JsonValue& all, const std::string& key)
{
    const double value = Needed(all, key).Number();
    if (!std::isfinite(value))
        throw BadRecord("cloud.js: \"" + key + "\" isn't finite");
    return value;
}

BoundingBox ReadBox(const JsonValue& box)
{
    BoundingBox read(Finite(box, "lx"), Finite(box, "ly"), Finite(box, "lz"), Finite(box, "ux"),
                     Finite(box, "uy"), Finite(box, "uz"));
    // The file has Z up, the system Y.
    read.SwitchYZ();
    return read;
}

std::vector<std::string> ReadAttributes(const JsonValue& attributes)
{
    if (attributes.Is() == JsonValue::Kind::Text) // whole files in another format
        throw BadRecord("cloud.js: points stored as " + attributes.Text() + " can't be read");
    std::vector<std::string> names;
    for (const JsonValue& name : attributes.List()) {
        if (std::ranges::find(names, name.Text()) != names.end())
            throw BadRecord("cloud.js: \"pointAttributes\" names " + name.Text() + " twice");
        names.push_back(name.Text());
    }
    return names;
}

} // namespace

PointCloudMetaData PointCloudMetaData::ReadFromJson(std::string_view json, bool moveToOrigin)
{
    const JsonValue all = ParseJson(json);
    PointCloudMetaData data;
    if (const JsonValue* folder = all.Find("octreeDir"))
        data.octreeDir = folder->Text();
    data.boundingBox = ReadBox(Needed(all, "boundingBox"));
    const JsonValue* tight = all.Find("tightBoundingBox");
    // Without a tight box the root's cube stands in, which is larger or equal but still holds the
    // points.
    data.tightBoundingBox = tight && !tight->IsNull() ? ReadBox(*tight) : data.boundingBox;
    data.pointAttributes = ReadAttributes(Needed(all, "pointAttributes"));
    // A missing spacing stays 0, which means not known. One that is there must be a finite number.
    if (all.Find("spacing"))
        data.spacing = Finite(all, "spacing");
    data.scale = Finite(all, "scale");
    data.hierarchyStepSize = CheckedInt(Finite(all, "hierarchyStepSize"));
    if (data.hierarchyStepSize < 1)
        throw BadRecord("cloud.js: \"hierarchyStepSize\" is below 1");
    if (moveToOrigin) {
        data.boundingBox.MoveToOrigin();
        data.tightBoundingBox.MoveToOrigin();
    }
    return data;
}

// ── Nodes ──

void Node::SetPoints(NodePoints loaded)
{
    // What is on display was built from the old points and wouldn't follow new ones.
    if (HasDisplayObjects())
        throw std::logic_error("The display objects of " + ToString() + " already exist");
    if (loaded.verticesToStore.size() != loaded.colorsToStore.size())
        throw std::logic_error("Invalid data given!");
    pointCount = int(loaded.verticesToStore.size());
    const Vector3 middle = boundingBox.GetBoundsObject().extents;
    loaded.eighths = {};
    // Finds the child's number from three halves: x counts 4, z 2 and y 1. In a cube 4 wide the
    // middle is 2, so (3, 1, 2.5) gives 4 + 2 + 0 = 6. A point right on the middle belongs to the
    // upper half.
    for (const Vector3& at : loaded.verticesToStore)
        ++loaded.eighths[size_t((at.x >= middle.x) * 4 + (at.z >= middle.z) * 2 +
                                (at.y >= middle.y))];
    points = std::make_shared<const NodePoints>(std::move(loaded));
}
