#pragma once
// A local model without a scene, on which tests run lists of edit records as a tool submits them.
//
//     LocalModel model;
//     model.Run({line}, "Line");          // throws what the person would be told
//     CHECK_MODEL(model);                 // ModelCheck.h: what must hold after every edit
//     const std::string after = ModelDump(model);
//     model.Undo();
//
// Commands and their rows are the real ones. So is everything that changes the model; only what the
// person would see is noted here instead.

#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "core/RunTest.h"
#include "geometry/Recorder.h"
#include "geometry/SourceMaterial.h"
#include "standalone/ModelCheck.h"
#include "standalone/ModelEditor.h"
#include "standalone/OpEditor.h"

class LocalModel : public ModelEditor {
public:
    LocalModel();
    ~LocalModel() override;

    std::shared_ptr<Geometry> geometry;
    std::shared_ptr<SourceMaterial> default_material = std::make_shared<SourceMaterial>();
    std::shared_ptr<Recorder> feed = std::make_shared<Recorder>(); // in place of the renderer

    // ── Edits ──
    // Each waits until it is done.

    // Within the opened group, as ExecuteOp submits it, and closed by an apply record. An empty
    // name: `records` ends with its own.
    void Run(RecordList records, const std::string& op_name = "edit", bool keep_selected = false);
    void Undo(int steps = 1) { UndoRedo(-steps); }
    void Redo(int steps = 1) { UndoRedo(steps); }
    // What a command does, without a record for it: on the working copy of the opened group.
    void Edit(std::function<void(ContentEdit&)> change, const std::string& op_name = "edit");
    void Perform(RecordList records); // exactly these

    // ── Opened groups ──

    void Open(int group_id); // inside the opened one
    void Close(int levels = 1);
    CDefRef Opened() const { return geometry->current_ggeom()->gdef->cdef; }
    NativeTransform Native() const; // for the numbers of records
    std::vector<double> Point(const Vector3d& point) const { return Native().Point3a(point); }
    std::vector<double> Points(const std::vector<Vector3d>& points) const
    {
        return Native().Point3a(points);
    }

    // ── State ──

    std::vector<std::string> UndoNames() { return Names(UNDO); }
    std::vector<std::string> RedoNames() { return Names(REDO); }
    CGeometry& State() const { return Th_CGeometry(); }
    std::vector<CDefRef> Definitions() const { return geometry->Th_EnumAllComponentDefinitions(); }
    Matrix4x4d axes = Matrix4x4d::identity;

    // ── What the person would have seen ──

    struct Selected {
        std::vector<FaceRef> faces;
        std::vector<SymEdge> edges;
        std::vector<GroupRef> groups;
    } selected; // by the last edit that keeps its result selected
    std::vector<int> feedbacks;
    std::vector<std::string> warnings;
    int changes_told = 0;
    std::vector<std::shared_ptr<const QCommand>> textures;  // each that was shown anew
    std::vector<std::shared_ptr<SourceMaterial>> materials; // of the model's table

    // Called before each operation of the engine's callback; may throw in its place.
    std::function<void(const char* operation)> before_each;

    void OnThread(std::function<void()> run); // what it throws comes out here
    void Settle();

    // ── IOpEditorCallback ──

    void Th_ModelChanged() override;
    void Th_Feedback(int id) override;
    void Th_Select(std::vector<FaceRef> fdefs, std::vector<SymEdge> edges,
                   std::vector<GroupRef> gdefs) override;
    std::shared_ptr<SourceMaterial> Th_GetSourceMaterial(const std::string& name) override;
    NoteUpdates Th_ApplyNotes(const NoteUpdates& updates) override;
    void Th_Warning(const std::string& msg) override;
    void Th_UpdateTexture(const CMat& cmat) override;
    void Th_SetFacesEdges(const CDefRef& cdef, FaceEdgeList new_face_edge_definitions,
                          std::optional<std::vector<GroupRef>> opt_new_group_definitions,
                          std::vector<int> removed_indices) override;
    void Th_PushTransaction(Queue queue, Transaction::Ref transact) override;
    Transaction::Ref Th_PopTransaction(Queue queue) override;
    void Th_ReplaceComponentDefinition(const CDefRef& old_cdef, const CDefRef& new_cdef,
                                       const std::string& new_name) override;
    void Th_ReplaceTextObject(const CDefRef& cdef, const TextRef& old_tdef,
                              const TextRef& new_tdef) override;
    IdentityToken Th_SwapStateMarker(IdentityToken new_marker) override;
    std::shared_ptr<GroupGeometry> Th_CurrentNativeOpenedGroup() override;

private:
    Matrix4x4d Th_SwapModelAxes(const Matrix4x4d& matrix) override;
    void UndoRedo(int delta);
    std::vector<std::string> Names(Queue queue);
    void Before(const char* operation) const
    {
        if (before_each)
            before_each(operation);
    }
};

// A macro, so that a failure says where.
#define CHECK_MODEL(model) ASSERT_THAT(ModelCheck((model).Definitions()), testing::IsEmpty())

// A test that has one: everything that the process shares begins anew.
class LocalModelTest : public RunTest {
protected:
    LocalModel model;
};
