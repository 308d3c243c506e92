// What the commands that shape the model do with their records. A record without a row is refused
// as "not implemented".

#include "core/SceneLoader.h"
#include "link/EditRecords.h"
#include "link/InboundCommands.h"
#include "standalone/C_AddFace.h"
#include "standalone/C_Copy.h"
#include "standalone/C_Erase.h"
#include "standalone/C_Group.h"
#include "standalone/C_Material.h"
#include "standalone/C_Move.h"
#include "standalone/C_Notes.h"
#include "standalone/C_Pencil.h"
#include "standalone/C_PushPull.h"
#include "standalone/C_Sculpt.h"
#include "standalone/C_SelectMisc.h"
#include "standalone/C_SetFaceUV.h"
#include "standalone/C_Text.h"
#include "standalone/OpEditor.h"
#include "wire/KSimpleCommand.h"

namespace {

// ── Drawing ──

void AddEdge(OpEditor& editor, const KAddEdge& edge)
{
    C_Pencil pencil(editor.nat1().Point3d(edge.v1), editor.nat1().Point3d(edge.v2),
                    C_Pencil::AddFace);
    pencil.UpdateGeometry(editor.CEdit());
    if (pencil.added_any_face && edge.signal > 0)
        SceneLoader::OneShotEvent([] {
            QCommand record;
            record.cmd = "found_faces";
            InboundCommands::Dispatch({record, nullptr, true});
        });
}

void AddFace(OpEditor& editor, const KAddFace& face)
{
    C_AddFace add;
    add.v_list = editor.nat1().FaceCorners(face.v_list);
    add.UpdateGeometry(editor.CEdit());
}

void AddCurve(OpEditor& editor, const KAddCurve& curve)
{
    const std::vector<Vector3d> points = editor.nat1().Point3dList(curve.v_list);
    for (size_t i = 1; i < points.size(); i++) {
        C_Pencil::AddEdgeOnly(editor.CEdit(), points[i - 1], points[i]);
        editor.Selection().Add(SymEdge{points[i - 1], points[i]});
    }
}

// An edge that isn't there yet is drawn, if it touches nothing on its way.
template <class K>
void PickEdge(OpEditor& editor, const K& pick)
{
    const Vector3d v1 = editor.nat1().Point3d(pick.v1), v2 = editor.nat1().Point3d(pick.v2);
    C_Pencil::TryAddSingleEdge(editor.CEdit(), v1, v2);
    editor.Selection().Add(SymEdge{v1, v2});
}

// ── Moving ──

void Move(OpEditor& editor, const KMove& move)
{
    if (move.delta.size() != 3 && move.delta.size() != 16)
        throw std::invalid_argument("T_Move.KMove.delta");
    const Matrix4x4d transform =
        move.delta.size() == 16
            ? editor.nat1().Matrix(move.delta)
            : Matrix4x4d::GetTranslationMatrix(editor.nat1().Vector3d(move.delta));
    if (move.copy <= 0) {
        C_Move(transform).UpdateGeometry(editor.CEdit());
        return;
    }
    C_Copy copy(transform);
    copy.ncopies = move.copy;
    copy.UpdateGeometry(editor.CEdit());
}

void PushPull(OpEditor& editor, const KPushPull& record)
{
    C_PushPull pull(record.id);
    pull.copy = record.copy > 0;
    if (auto face = pull.TryGetFace(editor.CEdit())) {
        pull.distance = editor.nat1().ScaleOfVec3d(face->plane.normal, record.distance);
        pull.UpdateGeometry(editor.CEdit());
    }
}

void Sculpt(OpEditor& editor, const KSculpt& record)
{
    C_Sculpt sculpt;
    sculpt.AddVerticesAndTargets(editor.nat1().Point3dList(record.vv));
    sculpt.AddEdges(record.edges);
    sculpt.UpdateGeometry(editor.CEdit());
}

void MoveAxes(OpEditor& editor, const KMoveAxes& record)
{
    auto direction = [&](const std::vector<double>& v) {
        const Vector3d axis = editor.nat1().Vector3d(v);
        if (axis.magnitude() < POINT_EPSILON)
            throw BadInternalState("an axis without length");
        return axis.normalized();
    };
    const Vector3d red = direction(record.x), green = direction(record.y),
                   upright = direction(record.z);
    const Matrix4x4d axes =
        C_Group::GetAxesMatrix(editor.nat1().Point3d(record.org), {red.x, upright.x, green.x},
                               {red.y, upright.y, green.y}, {red.z, upright.z, green.z});
    editor.CEdit().RecordExtraTransaction(std::make_shared<SetAxesTransaction>(axes), false);
}

// ── Looks ──

void SetTexture(OpEditor& editor, const KSetMaterialTexture& record)
{
    if (!record.texture_file_name.empty() && record.rawdata.empty())
        throw std::runtime_error("can't read the picture " + record.texture_file_name);
    C_Material::SetTexture(editor.BaseCEdit(), record.name, record.rawdata);
}

void SetFaceUV(OpEditor& editor, const KSetUV& record)
{
    C_SetFaceUV set(record.id);
    set.on_front = record.front != 0;
    set.pt_list = editor.nat1().Point3dList(record.v_list);
    set.UpdateGeometry(editor.CEdit());
}

void SetEdgeOption(OpEditor& editor, const KEdgeOption& option)
{
    constexpr int SOFT_OR_SMOOTH = 3;
    if (!(option.mask & SOFT_OR_SMOOTH))
        throw std::runtime_error("not supported: KEdgeOption with mask=" +
                                 std::to_string(option.mask));
    C_SelectMisc::SetEdgeVisible(editor.CEdit(), !(option.set & SOFT_OR_SMOOTH));
}

// ── Texts ──

void AddText(OpEditor& editor, const KAddText& record)
{
    C_Text text(editor.cdef());
    text.AddText(editor.nat1().Point3d(record.arrowend), editor.nat1().Point3d(record.textpivot),
                 record.text);
    text.Apply(editor.BaseCEdit());
}

void MoveText(OpEditor& editor, const KMoveText& record)
{
    C_Text text(editor.cdef());
    if (!text.TryDuplicateTextId(editor.BaseCEdit(), record.id))
        return;
    if (record.settext != 0)
        text.new_tdef->text = record.text;
    if (record.arrowend.size() == 3)
        text.new_tdef->v1 = editor.nat1().Point3d(record.arrowend);
    if (record.textpivot.size() == 3)
        text.new_tdef->v2 = editor.nat1().Point3d(record.textpivot);
    if (record.flags != 0)
        text.SetFlags(record.flags);
    if (record.erase == 1)
        text.new_tdef = nullptr;
    text.Apply(editor.BaseCEdit());
}

// ── Commands without a record of their own ──

// Of several copies in one edit, each says where it stands as seen from the original.
void PickLastCopied(ContentEdit& cedit)
{
    if (cedit.last_copied)
        cedit.ClearSelection(std::make_shared<CSelection>(*cedit.last_copied));
}

using Command = void (*)(ContentEdit&);

Command FindSimple(const KSimpleCommand& record) // null: none is called so
{
    static const std::unordered_map<std::string_view, Command> commands{
        {"edit_delete", [](ContentEdit& cedit) { C_Erase().UpdateGeometry(cedit); }},
        {"edit_reverse", C_SelectMisc::ReverseFaces},
        {"edit_clear_picked", [](ContentEdit& cedit) { cedit.ClearSelection(); }},
        {"edit_was_from_back", [](ContentEdit& cedit) { cedit.csel->PutMarkerBackFront(); }},
        {"edit_make_group", [](ContentEdit& cedit) { C_Group::MakeGroup(cedit, false); }},
        {"edit_make_component", [](ContentEdit& cedit) { C_Group::MakeGroup(cedit, true); }},
        {"edit_lock_group", [](ContentEdit& cedit) { C_Group::LockGroup(cedit, true); }},
        {"edit_unlock_group", [](ContentEdit& cedit) { C_Group::LockGroup(cedit, false); }},
        {"edit_turn_group_into_component", C_Group::TurnGroupIntoComponent},
        {"edit_pick_last_copied_entities", PickLastCopied},
    };
    auto command = commands.find(record.cmd);
    return command == commands.end() ? nullptr : command->second;
}

void Simple(OpEditor& editor, const KSimpleCommand& record)
{
    const Command command = FindSimple(record);
    if (!command)
        throw MissingOperation(record.cmd);
    command(editor.CEdit());
}

} // namespace

const OpEditor::Rows& ModellingRows()
{
    static const OpEditor::Rows rows{
        OpEditor::Row<KAddEdge>("T_Pencil.KAddEdge", AddEdge),
        OpEditor::Row<KAddFace>("T_Extrude.KAddFace", AddFace),
        OpEditor::Row<KSimpleCommand>(
            "KSimpleCommand", Simple,
            [](const KSimpleCommand& record) { return FindSimple(record) != nullptr; }),
        OpEditor::Row<KPickEdge>("T_Select.KPickEdge", PickEdge<KPickEdge>),
        OpEditor::Row<KPickNewEdge>("T_Move.KPickNewEdge", PickEdge<KPickNewEdge>),
        OpEditor::Row<KExplode>("T_Select.KExplode",
                                [](OpEditor& editor, const KExplode& record) {
                                    C_Group::Explode(editor.CEdit(), record.id);
                                }),
        OpEditor::Row<KMove>("T_Move.KMove", Move),
        OpEditor::Row<KSculpt>("T_Smoove.KSculpt", Sculpt),
        OpEditor::Row<KPaint>("T_Bucket.KPaint",
                              [](OpEditor& editor, const KPaint& record) {
                                  C_Material::Paint(editor.CEdit(), record.matname);
                              }),
        OpEditor::Row<KNewMaterial>("MaterialBaseContent.KNewMaterial",
                                    [](OpEditor& editor, const KNewMaterial& record) {
                                        C_Material::NewMaterial(editor.BaseCEdit(), record.name);
                                    }),
        OpEditor::Row<KDeleteMaterial>("MaterialBaseContent.KDeleteMaterial",
                                       [](OpEditor& editor, const KDeleteMaterial& record) {
                                           C_Material::DeleteMaterial(editor.BaseCEdit(),
                                                                      record.name);
                                       }),
        OpEditor::Row<KColorMaterial>("MaterialBaseContent.KColorMaterial",
                                      [](OpEditor& editor, const KColorMaterial& record) {
                                          C_Material::ColorMaterial(editor.BaseCEdit(), record.name,
                                                                    record.color, record.alpha);
                                      }),
        OpEditor::Row<KRenameMaterial>("MaterialBaseContent.KRenameMaterial",
                                       [](OpEditor& editor, const KRenameMaterial& record) {
                                           C_Material::RenameMaterial(editor.BaseCEdit(),
                                                                      record.name,
                                                                      record.new_display_name);
                                       }),
        OpEditor::Row<KSetMaterialExtra>("MaterialBaseContent.KSetMaterialExtra",
                                         [](OpEditor& editor, const KSetMaterialExtra& record) {
                                             C_Material::SetExtra(editor.BaseCEdit(), record.name,
                                                                  record.extra);
                                         }),
        OpEditor::Row<KSetMaterialTexture>("MaterialBaseContent.KSetMaterialTexture", SetTexture),
        OpEditor::Row<KAddCurve>("T_FreeHand.KAddCurve", AddCurve),
        OpEditor::Row<KSetNote>("T_Note.KSetNote",
                                [](OpEditor& editor, const KSetNote& record) {
                                    C_Notes::UpdateNote(editor.BaseCEdit(),
                                                        NewRecord<KSetNote>(record));
                                }),
        OpEditor::Row<KMoveAxes>("T_Axes.KMoveAxes", MoveAxes),
        OpEditor::Row<KPushPull>("T_PushPull.KPushPull", PushPull),
        OpEditor::Row<KSetUV>("T_EditUV.KSetUV", SetFaceUV),
        OpEditor::Row<KEdgeOption>("T_Select.KEdgeOption", SetEdgeOption),
        OpEditor::Row<KAddText>("T_Text.KAddText", AddText),
        OpEditor::Row<KMoveText>("T_Text.KMoveText", MoveText),
        OpEditor::Row<KDeleteComponent>("SettingsComponents.KDeleteComponent",
                                        [](OpEditor& editor, const KDeleteComponent& record) {
                                            C_Group::DeleteComponent(editor.BaseCEdit(),
                                                                     record.name);
                                        }),
        OpEditor::Row<KRenameComponent>("SettingsComponents.KRenameComponent",
                                        [](OpEditor& editor, const KRenameComponent& record) {
                                            C_Group::RenameComponent(editor.BaseCEdit(),
                                                                     record.name, record.new_name);
                                        }),
    };
    return rows;
}
