// What the engine itself does with records: picks, the editing context, undo, the end of an edit,
// and all that it passes over or refuses.

#include "core/SceneLoader.h"
#include "engine/frame/Log.h"
#include "engine/gpu/Texture.h"
#include "link/EditRecords.h"
#include "link/InboundCommands.h"
#include "link/NetworkConn.h"
#include "standalone/OpEditor.h"
#include "wire/EarlyCache.h"
#include "wire/GenericThreadConnection.h"

namespace {

void PickFace(OpEditor& editor, const KPickFace& pick)
{
    if (auto fedef = editor.CEdit().TryGetOriginalFedefById(pick.id))
        if (auto face = AsKind<FaceDefinition>(fedef))
            editor.Selection().Add(face);
}

void PickSubface(OpEditor& editor, const KPickSubface& pick)
{
    if (pick.id_list.empty())
        return;
    // A component's content is the same in all its places: only the groups inside the innermost one
    // get content of their own.
    CDefRef cdef = editor.cdef(), shown = cdef;
    std::vector<int> inside;
    for (int group_id : std::span(pick.id_list).first(pick.id_list.size() - 1)) {
        const GroupRef gdef = shown->Subgroup(group_id);
        if (!gdef)
            return;
        shown = gdef->cdef;
        inside.push_back(group_id);
        if (shown->is_component_instance) {
            cdef = shown;
            inside.clear();
        }
    }
    for (int group_id : inside)
        cdef = editor.OwnContent(cdef, group_id);
    ContentEdit& cedit = editor.GetCEditFor(cdef);
    if (auto fedef = cedit.TryGetOriginalFedefById(pick.id_list.back()))
        if (auto face = AsKind<FaceDefinition>(fedef))
            editor.Selection().AddSubface(face, cedit);
}

void PickVertices(OpEditor& editor, const KPickVertices& pick)
{
    for (auto& vertex : editor.nat1().Point3dList(pick.v_list))
        editor.Selection().Add(vertex);
}

void PickGroup(OpEditor& editor, const KPickGroup& pick)
{
    if (auto gdef = editor.CEdit().TryGetOriginalGdefById(pick.id))
        editor.Selection().Add(gdef);
}

// Components have no picture of their own here: a plain white one in a grey frame.
void SendThumbnail(OpEditor&, const KComponentImage& wanted)
{
    constexpr int SIZE = 64;
    constexpr uint8_t GREY = 160, WHITE = 255;
    engine::Image picture{SIZE, SIZE, engine::Format::RGB24, {}};
    for (int y = 0; y < SIZE; y++)
        for (int x = 0; x < SIZE; x++) {
            const bool frame = x == 0 || y == 0 || x == SIZE - 1 || y == SIZE - 1;
            const uint8_t shade = frame ? GREY : WHITE;
            picture.pixels.insert(picture.pixels.end(), 3, shade);
        }
    QCommand record;
    record.cmd = "component_thumbnail";
    record.id = wanted.cdef_id;
    record.rawdata = RawBytes(engine::EncodePng(picture));
    SceneLoader::OneShotEvent([record] { InboundCommands::Dispatch({record, nullptr, true}); });
}

template <class K>
OpEditor::OpRow Ignored(std::string_view name)
{
    return OpEditor::Row<K>(name, [](OpEditor&, const K&) {});
}

} // namespace

const OpEditor::Rows& EngineRows()
{
    using Editor = OpEditor;
    static const OpEditor::Rows rows{
        Editor::Row<KApplyGeometry>(
            "KApplyGeometry",
            [](Editor& editor, const KApplyGeometry& apply) { editor.Apply(apply); }),
        Editor::Row<ExecuteOp::KSetCtx>(
            "KSetCtx",
            [](Editor& editor, const ExecuteOp::KSetCtx& context) { editor.SetContext(context); }),
        Editor::Row<KUndoHistory>(
            "T_Select.KUndoHistory",
            [](Editor& editor, const KUndoHistory& undo) { editor.UndoRedo(undo.delta); }),
        Editor::Row<ExecuteOp::KFeedback>("ExecuteOp.KFeedback",
                                          [](Editor& editor, const ExecuteOp::KFeedback& feedback) {
                                              editor.GetCallback().Th_Feedback(feedback.id);
                                          }),
        Editor::Row<GenericThreadConnection::KFeedbackFlush>(
            "GenericThreadConnection.KFeedbackFlush",
            [](Editor& editor, const auto&) { editor.GetCallback().Th_Feedback(0); }),
        Editor::Row<KPickFace>("T_Move.KPickFace", PickFace),
        Editor::Row<KPickSubface>("T_Bucket.KPickSubface", PickSubface),
        Editor::Row<KPickVertices>("T_Move.KPickVertices", PickVertices),
        Editor::Row<KPickGroup>("T_Move.KPickGroup", PickGroup),
        Editor::Row<KOpenCloseGroup>("T_Select.KOpenCloseGroup",
                                     [](Editor&, const auto&) {
                                         engine::Log::Warning(
                                             "ignoring unexpected KOpenCloseGroup");
                                     }),
        Ignored<KMyWindow>("KMyWindow"),
        Ignored<KRefreshCDef>("KRefreshCDef"),
        Ignored<StatEvent::KPingEvent>("StatEvent.KPingEvent"),
        Ignored<StatEvent::KTimeEvent>("StatEvent.KTimeEvent"),
        Ignored<KSelection>("ToolBase.KSelection"),
        Editor::Unsupported<KTutorial>("LessonManager1.KTutorial"),
        Editor::Unsupported<KArc>("T_PencilArc.KArc"),
        Editor::Unsupported<KCircle>("T_Circle.KCircle"),
        Editor::Unsupported<KSavePhoto>("PhotoImageFrame.KSavePhoto"),
        Editor::Unsupported<KSetAnimation>("T_EditAnimation.KSetAnimation"),
        Editor::Unsupported<KSave>("T_Select.KSave"),
        Editor::Unsupported<EarlyCache::KCacheReqSkip>("EarlyCache.KCacheReqSkip"),
        Editor::Unsupported<EarlyCache::KCacheReqGet>("EarlyCache.KCacheReqGet"),
        Editor::Unsupported<EarlyCache::KCacheReqSkipGet>("EarlyCache.KCacheReqSkipGet"),
        Editor::Unsupported<KShadowTime>("SettingsRendering.KShadowTime"),
        Editor::Row<KComponentImage>("SettingsComponents.KComponentImage", SendThumbnail),
    };
    return rows;
}
