#pragma once
// Changes of the model that can be undone. Applying one gives the change that takes it back, so
// undo and redo are the same: apply the stored step, store what comes back.
//
//     t = std::move(t) + std::make_shared<SetAxesTransaction>(axes); // runs after what t has
//
// A change either happens wholly or, when it throws, not at all. Geometry thread.

#include <deque>
#include <memory>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "core/IdentityToken.h"
#include "core/Matrix4x4d.h"
#include "link/EditRecords.h"
#include "standalone/DefinitionRefs.h"

class IOpEditorCallback;
class SubTransaction;
struct CMat;
using SubTransactionRef = std::shared_ptr<SubTransaction>;

class SubTransaction {
public:
    virtual ~SubTransaction() = default;
    virtual SubTransactionRef Apply(IOpEditorCallback& callback) = 0; // returns the way back
    virtual void Cancel() {} // it leaves the history for good

    static void Assert(bool cond, const char* message); // Transaction::Error
};

// The first one, then the second. A side that is none gives the other. Move what you extend, as
// above: a long chain is then built without copying it each time.
SubTransactionRef operator+(SubTransactionRef t1, SubTransactionRef t2);

// One step of the history.
class Transaction {
public:
    struct Error : std::runtime_error { // fails the whole edit
        using std::runtime_error::runtime_error;
    };

    const std::string name;                             // as the person reads it
    const std::shared_ptr<GroupGeometry> current_ggeom; // is opened again first
    const SubTransactionRef t;
    const IdentityToken target_state_marker; // of the state that `t` leads to

    Transaction(std::string name, std::shared_ptr<GroupGeometry> current_ggeom, SubTransactionRef t,
                IdentityToken target_state_marker);

    using Ref = std::shared_ptr<Transaction>;
    // Applies the change, and returns the step that takes it back.
    static Ref ApplyTransaction(const std::string& name, const SubTransactionRef& t,
                                IdentityToken target_state_marker, IOpEditorCallback& callback);
    Ref ReApply(IOpEditorCallback& callback) const;
    void Cancel() { t->Cancel(); }
};

// ── The kinds ──

class MergedTransaction final : public SubTransaction {
public:
    MergedTransaction(SubTransactionRef t1, SubTransactionRef t2);
    SubTransactionRef Apply(IOpEditorCallback& callback) override;
    void Cancel() override;

private:
    friend SubTransactionRef operator+(SubTransactionRef t1, SubTransactionRef t2);
    void Append(SubTransactionRef t);
    std::deque<SubTransactionRef> parts; // in order; none of them is merged
};

// Replaces faces, edges and placed groups of one definition. All that is added has its id.
class FacesEdgesTransaction final : public SubTransaction {
public:
    using GroupChanges = std::vector<std::pair<int, GroupRef>>; // by group id; none: it goes

    const CDefRef cdef;
    const FaceEdgeList added;
    const std::vector<int> removed_ids;
    const std::optional<GroupChanges> changes_gdefs; // none: the groups stay as they are

    FacesEdgesTransaction(CDefRef cdef, FaceEdgeList added, std::vector<int> removed_ids,
                          std::optional<GroupChanges> changes_gdefs);
    SubTransactionRef Apply(IOpEditorCallback& callback) override;

private:
    // Placements that left the model while their content, or the one around them, was open. Other
    // groups may be open when they come back. Those through which it was open close by themselves.
    struct LeftOpen {
        GroupRef gdef;
        GroupDefinition::Frames frames;
    };
    std::vector<LeftOpen> left_open;
    GroupDefinition::Frames FramesNow(const GroupDefinition& gdef) const;
    std::vector<LeftOpen> LeavesOpen(const GroupChanges& leaving,
                                     IOpEditorCallback& callback) const;
};

// Enters the new definition into the model and takes the old one out. Either may be none.
class ReplaceComponentDefinitionTransaction final : public SubTransaction {
public:
    const CDefRef old_cdef, new_cdef;
    const std::string new_name; // for a definition without a name; made unique

    ReplaceComponentDefinitionTransaction(CDefRef old_cdef, CDefRef new_cdef,
                                          std::string new_name = {});
    SubTransactionRef Apply(IOpEditorCallback& callback) override;
};

class SetAxesTransaction final : public SubTransaction {
public:
    const Matrix4x4d axes;

    explicit SetAxesTransaction(const Matrix4x4d& axes) : axes(axes) {}
    SubTransactionRef Apply(IOpEditorCallback& callback) override;

private:
    using Frame = ComponentDefinition::OtherOwnFrame;
    std::shared_ptr<Frame> frame = std::make_shared<Frame>(); // shared with the way back
};

// Installs a whole table of materials.
class MaterialsTransaction final : public SubTransaction {
public:
    const std::vector<CMat> mats;
    const std::string texture_name_changed; // the material whose picture is another one

    explicit MaterialsTransaction(std::vector<CMat> mats, std::string texture_name_changed = {});
    ~MaterialsTransaction() override;
    SubTransactionRef Apply(IOpEditorCallback& callback) override;
};

// Either may be none. The new text stands last.
class TextObjectTransaction final : public SubTransaction {
public:
    const CDefRef cdef;
    const TextRef old_tdef, new_tdef;

    TextObjectTransaction(CDefRef cdef, TextRef old_tdef, TextRef new_tdef);
    SubTransactionRef Apply(IOpEditorCallback& callback) override;
};

class NoteTransaction final : public SubTransaction {
public:
    const std::shared_ptr<NoteUpdates> updates; // whoever recorded it may still add to them

    explicit NoteTransaction(std::shared_ptr<NoteUpdates> updates) : updates(std::move(updates)) {}
    SubTransactionRef Apply(IOpEditorCallback& callback) override;
};
