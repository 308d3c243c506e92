#include "standalone/OpEditor.h"

#include <boost/core/demangle.hpp>

#include "engine/frame/Log.h"
#include "engine/platform/Text.h"
#include "link/NetworkConn.h"
#include "wire/KSimpleCommand.h"

// Lists begin with picks that tell a desktop what was selected before. Nobody asks for that here.
static RecordList WithoutOldSelection(RecordList records)
{
    const auto saved = std::ranges::find_if(records, [](const Record& record) {
        auto* simple = dynamic_cast<const KSimpleCommand*>(record.get());
        return simple && simple->cmd == "edit_save_old_selection";
    });
    if (saved == records.end())
        return records;
    const bool has_context = dynamic_cast<const ExecuteOp::KSetCtx*>(records[0].get());
    records.erase(records.begin() + has_context, saved + 1);
    return records;
}

OpEditor::OpEditor(RecordList descriptions, IOpEditorCallback& callback,
                   std::shared_ptr<SourceMaterial> default_material)
    : descriptions(WithoutOldSelection(std::move(descriptions))), callback(callback),
      default_material(std::move(default_material))
{
}

OpEditor::~OpEditor() = default;

// ── Running the list ──

// "Type: what it says"
static std::string Describe(const std::exception& error)
{
    return boost::core::demangle(typeid(error).name()) + ": " + error.what();
}

// What takes a whole page to say is of no use to the person.
static std::string Shortened(const std::string& text)
{
    constexpr size_t LONG = 768, KEPT = 760;
    const std::u16string units = engine::ToUtf16(text);
    return units.size() < LONG ? text : engine::ToUtf8(units.substr(0, KEPT)) + "...";
}

void OpEditor::Th_Perform()
{
    try {
        PerformLoop();
    } catch (const BadInternalState& bad) {
        Warn("operation canceled, got " + Describe(bad));
    } catch (const MissingOperation& missing) {
        NetworkConn::ShowMessageBox({.title = "Not implemented",
                                     .text = "This operation (" + Shortened(missing.what()) +
                                             ") is not available yet in the local file editor"});
    } catch (const std::exception& error) {
        engine::Log::Exception();
        NetworkConn::ShowMessageBox(
            {.title = "Geometry error", .is_red = true, .text = Shortened(Describe(error))});
    }
}

void OpEditor::PerformLoop()
{
    // The definition may have got a private copy since the list was submitted, so the target is
    // chosen only now.
    auto* context = descriptions.empty()
                        ? nullptr
                        : dynamic_cast<const ExecuteOp::KSetCtx*>(descriptions[0].get());
    CDefRef target = context ? callback.Th_FindCDef(context->cdef_id) : nullptr;
    SetTarget(target ? target : callback.Th_CurrentNativeOpenedGroup()->gdef->cdef);
    for (auto& record : descriptions)
        DispatchAndExecute(*record);
}

void OpEditor::SetTarget(CDefRef cdef)
{
    _cdef = std::move(cdef);
    _nat1 = NativeTransformEdit(_cdef->native_transform.get());
}

static std::string CommandOf(const KBase& record)
{
    QCommand read;
    engine::FromJson(record.ToJson(), read);
    return read.cmd;
}

void OpEditor::DispatchAndExecute(const KBase& cmd)
{
    for (auto* rows : {&EngineRows(), &ModellingRows()})
        for (auto& row : *rows)
            if (row.try_execute(*this, cmd))
                return;
    throw MissingOperation(CommandOf(cmd));
}

bool OpEditor::CanExecute(const KBase& record)
{
    for (auto* rows : {&EngineRows(), &ModellingRows()})
        for (auto& row : *rows)
            if (row.can_execute(record))
                return true;
    return false;
}

// ── Working copies ──

ContentEdit& OpEditor::CEdit()
{
    if (!_cedit)
        _cedit = std::make_shared<ContentEdit>(cdef(), callback, default_material);
    if (auto* whole = dynamic_cast<ContentEdit*>(_cedit.get()))
        return *whole;
    throw std::logic_error("geometry can't be changed after a material, a text or a note");
}

BaseContentEdit& OpEditor::BaseCEdit()
{
    if (!_cedit)
        _cedit = std::make_shared<BaseContentEdit>(callback, default_material);
    return *_cedit;
}

ContentEdit& OpEditor::GetCEditFor(const CDefRef& cdef1)
{
    if (cdef1 == _cdef)
        return CEdit();
    auto& other = _other_cedits[cdef1];
    if (!other)
        other = std::make_shared<ContentEdit>(cdef1, callback, default_material);
    return *other;
}

void OpEditor::Warn(const std::string& msg) const
{
    callback.Th_Warning(msg);
}

// ── Which definition ──

static GroupRef PlacedIn(const CDefRef& containing, int group_id)
{
    if (GroupRef gdef = containing ? containing->Subgroup(group_id) : nullptr)
        return gdef;
    throw BadInternalState("the opened group has gone");
}

void OpEditor::SetContext(const ExecuteOp::KSetCtx& context)
{
    SubTransaction::Assert(!_cedit, "_cedit != null in Execute(KSetCtx)");
    if (context.cgids.size() < 2)
        return;
    opened_path = context.cgids;
    // Definitions further down may have got copies since, so the groups lead the way.
    CDefRef opened = callback.Th_FindCDef(opened_path[0]);
    for (size_t i = 1; i < opened_path.size(); i += 2)
        opened = PlacedIn(opened, opened_path[i])->cdef;
    SetTarget(opened);
}

const CDefRef& OpEditor::cdef()
{
    if (!opened_path.empty())
        MakeOpenedGroupUnique();
    return _cdef;
}

void OpEditor::MakeOpenedGroupUnique()
{
    const auto path = std::exchange(opened_path, {});
    CDefRef opened = callback.Th_FindCDef(path[0]);
    for (size_t i = 1; i < path.size(); i += 2)
        opened = OwnContent(opened, path[i]);
    SetTarget(opened);
}

CDefRef OpEditor::OwnContent(const CDefRef& containing, int group_id)
{
    const GroupRef gdef = PlacedIn(containing, group_id);
    const CDefRef& content = gdef->cdef;
    if (auto known = own_contents.find(gdef); known != own_contents.end())
        return known->second;
    // What stands in a copy that the model doesn't have yet stands in its original, too.
    const bool in_copy = !containing->cdef_id, is_copy = !content->cdef_id;
    if (content->is_component_instance || is_copy ||
        (!in_copy && C_Group::ComponentDefinitionIsUnique(callback, *content)))
        return content;

    const CDefRef copy = C_Group::DuplicateComponentDefinition(*content);
    const GroupRef placed = ContentEdit::Replacement(*gdef);
    placed->group_id = group_id;
    placed->cdef = copy;
    private_copies = std::move(private_copies) +
                     std::make_shared<ReplaceComponentDefinitionTransaction>(nullptr, copy);
    if (in_copy) {
        containing->AddSubgroup(placed);
        return copy;
    }
    placed_copies =
        std::move(placed_copies) + std::make_shared<FacesEdgesTransaction>(
                                       containing, FaceEdgeList(), std::vector<int>(),
                                       FacesEdgesTransaction::GroupChanges{{group_id, placed}});
    return own_contents[gdef] = copy;
}

// ── The end of an edit ──

void OpEditor::Apply(const KApplyGeometry& apply)
{
    auto t = std::exchange(private_copies, nullptr) + std::exchange(placed_copies, nullptr);
    own_contents = {};
    const auto cedit = std::exchange(_cedit, nullptr);
    const auto others = std::exchange(_other_cedits, {}); // its selection may name them
    if (cedit)
        t = std::move(t) + cedit->BuildTransaction(_cdef, others);
    std::function<void()> select;
    if (auto* whole = dynamic_cast<ContentEdit*>(cedit.get()); whole && apply.selected >= 1)
        select = [&, whole] {
            // What a later record has replaced isn't there any more.
            callback.Th_Select(whole->SelectedFaces().Collect(), whole->SelectedSymEdges(),
                               whole->SelectedGroups().Collect());
        };
    if (t)
        Commit(apply.op_name, t, select);
    else if (select)
        select();
}

// Whatever fails on the way: model and history are as they were.
void OpEditor::Commit(const std::string& name, const SubTransactionRef& t,
                      const std::function<void()>& select)
{
    Transaction::Ref step;
    std::vector<Transaction::Ref> undone; // the newest first
    try {
        step = Transaction::ApplyTransaction(name, t, IdentityToken::New(), callback);
        while (auto next = callback.Th_PopTransaction(IOpEditorCallback::REDO))
            undone.push_back(std::move(next));
        callback.Th_ModelChanged();
        if (select)
            select();
        callback.Th_PushTransaction(IOpEditorCallback::UNDO, step);
    } catch (...) {
        engine::Guarded([&] {
            if (step)
                step->ReApply(callback);
        });
        for (; !undone.empty(); undone.pop_back())
            engine::Guarded(
                [&] { callback.Th_PushTransaction(IOpEditorCallback::REDO, undone.back()); });
        engine::Guarded([&] { callback.Th_ModelChanged(); });
        throw;
    }
    for (auto& step : undone)
        step->Cancel();
}

void OpEditor::UndoRedo(int delta)
{
    const auto from = delta < 0 ? IOpEditorCallback::UNDO : IOpEditorCallback::REDO,
               to = delta < 0 ? IOpEditorCallback::REDO : IOpEditorCallback::UNDO;
    struct TellAtTheEnd {
        IOpEditorCallback& callback;
        ~TellAtTheEnd()
        {
            engine::Guarded([this] { callback.Th_ModelChanged(); });
        }
    } tell{callback};
    // A record may hold any number: the loop ends with the history.
    for (long left = std::abs(long(delta)); left > 0; left--) {
        auto step = callback.Th_PopTransaction(from);
        if (!step)
            return;
        Transaction::Ref back;
        try {
            back = step->ReApply(callback);
            callback.Th_PushTransaction(to, back);
        } catch (...) {
            engine::Guarded([&] {
                if (back)
                    back->ReApply(callback);
            });
            engine::Guarded([&] { callback.Th_PushTransaction(from, step); });
            throw;
        }
    }
}
