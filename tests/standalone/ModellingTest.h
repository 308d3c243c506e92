#pragma once
// Commands on a local model, from their records on. Every edit is held against what must always
// hold, undone and done again.

#include <gmock/gmock.h>

#include "standalone/LocalModel.h"
#include "wire/KApplyGeometry.h"

class ModellingTest : public LocalModelTest {
protected:
    // In the opened group, as one step that can be undone.
    void Run(const RecordList& records);
    void Change(const std::function<void(ContentEdit&)>& change); // without a record for it

    // ── Records; points in metres ──

    Record Line(const Vector3d& from, const Vector3d& to) const; // closes faces
    Record Face(const std::vector<Vector3d>& corners) const;
    Record Pick(const FaceRef& face) const;
    Record Pick(const SymEdge& edge) const;
    Record Pick(const Vector3d& vertex) const;
    Record PickGroup(int id) const;
    Record Move(const Vector3d& way, int copies = 0) const;
    Record PushPull(const FaceRef& face, double distance, bool copy = false) const;
    static Record Simple(const std::string& cmd);

    void DrawLoop(const std::vector<Vector3d>& corners); // one list a line
    void DrawSquare(double from, double to);             // on the floor, along its diagonal
    void Box(double x, double y, double z);              // at the origin, looking outwards

    // ── What is in the opened definition ──

    std::vector<FaceRef> Faces() const;
    std::vector<EdgeRef> LooseEdges() const;
    std::vector<SymEdge> Edges() const;          // of faces and free-standing, each once
    std::vector<double> Areas() const;           // m², rising
    double Volume() const;                       // of what faces that look outwards enclose
    int OddEdges() const;                        // with an odd number of faces
    FaceRef FaceAt(const Vector3d& point) const; // that has it inside; fails without one
    GroupRef Group() const;                      // the only one

    static double Area(const FaceDefinition& face);
};

testing::Matcher<std::vector<double>> Nearly(const std::vector<double>& values); // within 1e-4
