#pragma once
// Runs one list of edit records on the headset's own model: picks fill the selection of the content
// edit, commands change it, and the apply record makes one step of it that can be undone.
//
// What a record does stands in a table of rows, one for each class (EngineRows.cpp for the engine
// itself, ModellingRows.cpp for the commands that shape the model):
//
//     Row<KAddEdge>("T_Pencil.KAddEdge", [](OpEditor& editor, const auto& edge) {
//         C_Pencil(editor.nat1().Point3d(edge.v1), …).UpdateGeometry(editor.CEdit());
//     }),
//
// Geometry thread.

#include <functional>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "link/ExecuteOp.h"
#include "standalone/C_Group.h"
#include "standalone/ContentEdit.h"
#include "standalone/EditFailures.h"
#include "standalone/NativeTransformEdit.h"
#include "wire/KApplyGeometry.h"

class OpEditor {
public:
    OpEditor(RecordList descriptions, IOpEditorCallback& callback,
             std::shared_ptr<SourceMaterial> default_material);
    ~OpEditor();

    void Th_Perform();  // runs the list; tells the person, or the log, when it fails
    void PerformLoop(); // the same, but what fails throws
    static bool CanExecute(const KBase& record); // any thread

    // ── For the rows ──

    // The working copy of the edited definition. A record that needs it can't come after one that
    // made the light form: the list fails.
    ContentEdit& CEdit();
    // Enough for texts, and for what belongs to the whole model: materials, components, notes.
    BaseContentEdit& BaseCEdit();
    ContentEdit& GetCEditFor(const CDefRef& cdef1); // also of a subgroup's definition
    CSelection& Selection() { return *CEdit().csel; }

    // The edited definition. A group that stands elsewhere, too, gets one of its own: who doesn't
    // ask for it leaves the group as it is.
    const CDefRef& cdef();
    // The same for a group that stands in that definition, to edit its content from outside. A
    // component's is the one that all its places share.
    CDefRef OwnContent(const CDefRef& containing, int group_id);
    const NativeTransformEdit& nat1() const { return _nat1; } // into its coordinates
    IOpEditorCallback& GetCallback() const { return callback; }
    void Warn(const std::string& msg) const;

    struct OpRow {
        std::string_view name;                                    // as messages say it
        std::function<bool(OpEditor&, const KBase&)> try_execute; // false: it is of another class
        std::function<bool(const KBase&)> can_execute;
    };
    using Rows = std::vector<OpRow>;
    template <class K>
    static OpRow Row(
        std::string_view name, std::function<void(OpEditor&, const K&)> execute,
        std::function<bool(const K&)> can_execute = [](const K&) { return true; })
    {
        return {name,
                [execute = std::move(execute)](OpEditor& editor, const KBase& record) {
                    auto* its_own = dynamic_cast<const K*>(&record);
                    if (its_own)
                        execute(editor, *its_own);
                    return its_own != nullptr;
                },
                [can_execute = std::move(can_execute)](const KBase& record) {
                    auto* its_own = dynamic_cast<const K*>(&record);
                    return its_own && can_execute(*its_own);
                }};
    }
    // The record is known, and the engine can't do it.
    template <class K>
    static OpRow Unsupported(std::string_view name)
    {
        return Row<K>(
            name,
            [name](OpEditor&, const K&) {
                throw std::runtime_error("not supported: " + std::string(name));
            },
            [](const K&) { return false; });
    }

    // ── For the engine's own rows ──

    void SetContext(const ExecuteOp::KSetCtx& context);
    void Apply(const KApplyGeometry& apply);
    void UndoRedo(int delta); // steps; below 0 undoes

private:
    void DispatchAndExecute(const KBase& cmd);
    void SetTarget(CDefRef cdef);
    void MakeOpenedGroupUnique();
    void Commit(const std::string& name, const SubTransactionRef& t,
                const std::function<void()>& select);

    const RecordList descriptions;
    IOpEditorCallback& callback;
    const std::shared_ptr<SourceMaterial> default_material;
    CDefRef _cdef;
    NativeTransformEdit _nat1;
    std::shared_ptr<BaseContentEdit> _cedit; // none: no record has needed one
    OtherContentEdits _other_cedits;
    std::vector<int> opened_path; // definition, group, definition, group, … that may be shared
    SubTransactionRef private_copies, placed_copies; // of shared definitions; they come first
    OrderedMap<GroupRef, CDefRef> own_contents;      // of groups that have got one in this edit
};

// The rows of records that run a C_… command, with all simple commands.
const OpEditor::Rows& ModellingRows();
// All others.
const OpEditor::Rows& EngineRows();
