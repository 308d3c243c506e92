/*
 * Keeps one label object for each text of the groups that are not hidden, and in each frame turns
 * the labels to the eye and redraws their leaders. UpdateTextNotes posts a rebuild, which collects
 * the texts, shares the objects out among them and fills them, and then hands _OrientTextNotes to
 * the toolbox as a callback. The leaders of all labels go into a few shared overlays, one per
 * highlight state, which are emptied and filled again on each pass. A label's sideextra links the
 * steps: 0 means not yet oriented, and otherwise its sign tells the side on which the text stands,
 * which the colliders for picking depend on.
 */
#include "notes/TextNotes.h"

#include <map>

#include "core/Offered.h"
#include "core/Options.h"
#include "engine/frame/Frame.h"
#include "engine/scene/Template.h"
#include "model/Model.h"
#include "render/ZozeRevezu.h"
#include "tools/framework/ToolDriver.h"
#include "tools/framework/ToolSelectionUI.h"
#include "vrui/Pelmora.h"

using namespace engine;
using Style = TextDefinition::Style;

ENGINE_COMPONENT(TextNotes)

namespace {

// In the measure of a label at scale 1: metres from its foot to where the text begins, and so on.
constexpr float SIDE = 0.07f; // how far the stub runs; also how clearly a text must change sides
constexpr float TEXT_AT = 1.6f, LOUDSPEAKER_AT = 1.25f; // of that
constexpr float LIFT = 0.045f;
constexpr float ARROW = 0.02f; // its head, if the leader is long enough
constexpr float LOUDSPEAKER_SIZE = 1.2f, DOT_SIZE = 1.4f;

ToolSelectionUI& Toolbox()
{
    return *SceneLoader::Get<ToolSelectionUI>();
}
Model& TheModel()
{
    return *SceneLoader::Get<Model>();
}
Color Towards(Color from, Color to, float part)
{
    return {from.r + (to.r - from.r) * part, from.g + (to.g - from.g) * part,
            from.b + (to.b - from.b) * part, from.a + (to.a - from.a) * part};
}

// The two ends of the strokes that begin at the arrow's end.
std::pair<Vector3, Vector3> ArrowHead(Vector3 pivot, Vector3 end, Vector3 eye, float text_scale)
{
    // The cross product is at right angles to both the line of sight and the leader, so the head
    // lies flat to the eye. If one looks straight along the leader, or it has no length, there is
    // no such direction and both strokes shrink to the end itself.
    const Vector3 leader = pivot - end, across = glm::cross(end - eye, leader);
    const float length = glm::length(leader), width = glm::length(across);
    if (!(width > 1e-5f))
        return {end, end};
    // At text scale 1 a leader of 0.1 gets a head of 0.02, and one of 0.03 only 0.015. Each stroke
    // then spreads sideways by 0.3 of that.
    const float head = std::min(length * 0.5f, ARROW * text_scale);
    const Vector3 back = end + leader * (head / length), aside = across * (0.3f * head / width);
    return {back + aside, back - aside};
}

} // namespace

struct TextNotes::View {
    Scales scale;
    Vector3 eye; // in the room
    Vector3 eye_in_model;
    float decay;         // of the turn that is still left
    float letters;       // scale of a label's object
    Quaternion to_model; // from the room's directions
};

// ── Life ──

Event<>& TextNotes::text_notes_updated()
{
    static RunState<Event<>> updated;
    return *updated;
}

void TextNotes::OnCreated()
{
    Offer<ITextLabels>(this);
    // The handler holds a bare this, so OnDestroyed must remove it by the number kept here.
    model_begins = Model::Begins().Add([this] { ClearTextNotes(); });
}
void TextNotes::OnDestroyed()
{
    Model::Begins().Remove(model_begins);
    TakeBack<ITextLabels>(this);
}

void TextNotes::Start()
{
    using S = SelectionAssets;
    // The order has to be that of Highlighted, whose values index this array as well as oielist.
    // UpdatePseudoOpaqueAlpha replaces the second colour.
    text_colors = {Color{0, 0, 0, 1}, Color{0, 0.3333f, 0, 0.5f},
                   Towards(S::SELECTION_COLOR, {0, 0, 0, 1}, 0.4375f),
                   Towards(S::DELETE_COLOR, {1, 0, 0, 1}, 0.7f)};
    display_scale = textNotePrefab->Below<TextNoteDisplay>().at(0)->transform->LocalScale().y;
    oielist = object->GetAll<O_InstancedEdgesBase>();
    // A copy of its own, because UpdatePseudoOpaqueAlpha changes its colour and must not change
    // the template's material with it.
    grayed_mat = Owned(oielist.at(size_t(Highlighted::Grayed))->material->Copy());
    oielist[size_t(Highlighted::Grayed)]->material = grayed_mat.Get();
    oielist.at(size_t(Highlighted::Select))->material =
        S::GetSelectedEdgeMaterial(S::SELECTION_COLOR);
    oielist.at(size_t(Highlighted::Delete))->material = S::GetSelectedEdgeMaterial(S::DELETE_COLOR);
    for (auto& edges : oielist)
        edges->SetEnabled(false);
}

void TextNotes::ClearTextNotes()
{
    // Updates without any text end here too, so listeners hear of it only if labels really went.
    if (display.empty())
        return;
    for (auto& label : display)
        DestroyNow(label->Root());
    display.clear();
    for (auto& edges : oielist) {
        edges->StartAdding();
        edges->SetEnabled(false);
    }
    // An empty callback takes the place of _OrientTextNotes, which would otherwise switch the
    // overlays on again in the next frame.
    Toolbox().SetUpdateEvent(UpdateEventNum::TEXTNOTES, {});
    text_notes_updated()();
}

// ── After an update ──

bool TextNotes::ClearIfEmpty()
{
    // True means that nothing is to be shown and that the labels are already gone, so callers just
    // return.
    const auto& geometry = TheModel().geometry;
    if (geometry && geometry->any_text_note && GetOptionTextLabels())
        return false;
    ClearTextNotes();
    return true;
}

void TextNotes::UpdateTextNotes()
{
    // However many updates come before the posted call runs, only the first one posts. The check
    // for emptiness comes first, so that pending is not set when nothing gets posted.
    if (ClearIfEmpty() || std::exchange(pending, true))
        return;
    // The posted call can outlive this object, hence the Ref and the test of it.
    SceneLoader::OneShotEvent([notes = Ref(this)] {
        if (notes)
            notes->_UpdateTextNotesNow();
    });
}

void TextNotes::_UpdateTextNotesNow()
{
    // Must be reset before the retry below: with pending still true, UpdateTextNotes would post
    // nothing, and no later update would either.
    pending = false;
    if (ClearIfEmpty())
        return;
    // A dialog may be at one of them, or the model is changing: then later.
    const auto count = ToolDriver::ControllersUpdateWasSuspended() ? std::nullopt : TryFillAll();
    // No value means that the texts could not be read now, so the work is posted again and the old
    // labels stay. A count of 0 means that they were read and none is in a group that shows.
    if (!count) {
        UpdateTextNotes();
        return;
    }
    if (*count == 0) {
        ClearTextNotes();
        return;
    }
    framecount_latest_update = Frame::Number();
    colliders_up_to_date = false;
    UpdatePseudoOpaqueAlpha();
    text_notes_updated()();
    // Once right away, so that new labels get a place before the callback first runs.
    _OrientTextNotes();
    Toolbox().SetUpdateEvent(
        UpdateEventNum::TEXTNOTES, [this](const Controllers&) { _OrientTextNotes(); }, true);
}

std::optional<size_t> TextNotes::TryFillAll()
{
    const std::shared_ptr<Geometry> geometry = TheModel().geometry;
    const auto access = geometry->TryReadAccess();
    if (!access)
        return std::nullopt;
    // These hold bare pointers into the definitions, so they may be used only while the read
    // access lives, which is until this method returns.
    std::vector<Placed> texts;
    std::vector<std::shared_ptr<GroupGeometry>> groups{geometry->topggeom};
    // A stack instead of recursion. A hidden group loses only its own texts here; its children are
    // still visited and judged by their own visibility.
    while (!groups.empty()) {
        const std::shared_ptr<GroupGeometry> group = std::move(groups.back());
        groups.pop_back();
        groups.insert(groups.end(), group->children.begin(), group->children.end());
        if (group->visibility != GroupGeometry::Visibility::Hidden)
            for (const auto& text : group->gdef->cdef->text_definitions)
                texts.push_back({text.get(), group});
    }
    if (!texts.empty())
        ShareOut(texts);
    return texts.size();
}

// A label that is still there keeps its object, and so stands as it stood. New ones get those of
// labels that have gone.
void TextNotes::ShareOut(const std::vector<Placed>& texts)
{
    using Name = std::pair<const GroupGeometry*, int>;
    // The group is part of the key because one definition can be placed several times, with the
    // same entity ids in each place. Should a key occur twice, each text takes one of the labels.
    std::multimap<Name, Ref<TextNoteDisplay>> present;
    for (auto& label : display)
        present.emplace(Name(label->entity_ggeom.get(), label->entity_id), label);
    display.assign(texts.size(), {});
    // All texts that had a label claim it before any object is given away. With labels A and B and
    // new texts C and B, B keeps its object and C gets that of A; in a single pass C might have
    // taken B's.
    for (size_t i = 0; i < texts.size(); ++i)
        if (auto own = present.extract({texts[i].group.get(), texts[i].text->entity_id}))
            display[i] = own.mapped();
    // Taken only after the extractions, which would invalidate an iterator to an extracted
    // element.
    auto left_over = present.begin();
    for (size_t i = 0; i < texts.size(); ++i) {
        if (!display[i]) {
            display[i] =
                left_over == present.end()
                    ? Instantiate(textNotePrefab, transform)->Below<TextNoteDisplay>().at(0)
                    : (left_over++)->second;
            // Marks the label as new, also when its object was used before, so that Orient puts it
            // in place at once instead of turning it from where the old text stood.
            display[i]->sideextra = 0;
        }
        Fill(*display[i], texts[i]);
    }
    for (; left_over != present.end(); ++left_over)
        DestroyNow(left_over->second->Root());
}

void TextNotes::Fill(TextNoteDisplay& label, const Placed& placed)
{
    const TextDefinition& text = *placed.text;
    const auto& group = placed.group;
    const bool active = group->is_active_rec();
    label.entity_ggeom = group;
    label.entity_id = text.entity_id;
    // The definition's points are in the group's coordinates; the labels keep them in the model's.
    label.d_arrowend = group->matrix().MultiplyPoint(text.v1);
    label.d_textpivot = group->matrix().MultiplyPoint(text.v2);
    label.style = text.style;
    label.has_sound = text.has_sound;
    // This also ends a highlight, which lasts through an update only if Highlight is called again.
    label.highlighted_index = active ? Highlighted::Plain : Highlighted::Grayed;
    label.SetText(text.text);
    label.ActivateDot(active && text.style == Style::Dot);
    const auto spheres = label.Root()->GetAll<SphereCollider>(); // at its foot, at the leader's end
    spheres.at(0)->center = label.textpivot();
    spheres.at(0)->SetEnabled(active);
    spheres.at(1)->center = label.arrowend();
    spheres.at(1)->SetEnabled(active && label.HasLeader());
    for (Ref<Material>& material : label.Letters()->materials)
        material = active ? fontMat : grayedFontMat;
}

void TextNotes::UpdatePseudoOpaqueAlpha()
{
    const auto renderer = TheModel().huge_sketch;
    // Before Start there is no grayed_mat yet. In either case the present colour stays.
    if (!renderer || !grayed_mat.Get())
        return;
    Color pale = renderer->alternateStemColor;
    pale.a = renderer->GetPseudoOpaqueAlpha();
    // Letters take their colour from the array and leaders from the material, so both have to
    // change together.
    text_colors[size_t(Highlighted::Grayed)] = pale;
    grayed_mat->Set("_Color", pale);
}

// ── Each frame ──

TextNotes::Scales TextNotes::FetchTextScale()
{
    const float text = GetOptionTextScale();
    return {text, TheModel().transform->WorldScale().y * text};
}
float TextNotes::GetClampedGlobalScale()
{
    // With SNAP_DISTANCE this keeps the reach of PickTextEntity between 0.01 and 0.05 in the room,
    // however small or large the model is.
    return std::clamp(FetchTextScale().global, 0.2f, 1.0f);
}
bool TextNotes::IsImmediatelyAfterUpdate() const
{
    // True in the frame of the update and the two after it. The initial -1000 keeps it false
    // before the first update.
    return Frame::Number() - framecount_latest_update <= 2;
}

std::pair<Vector3, Vector3> TextNotes::ComputeArrowEnd(Vector3 textpivot, Vector3 arrowend)
{
    // The two points are in model coordinates, so the eye has to be brought there too.
    const Vector3 eye = Pelmora::GetHeadTransform()->Position();
    return ArrowHead(textpivot, arrowend, TheModel().transform->PointToLocal(eye),
                     FetchTextScale().text);
}

void TextNotes::_OrientTextNotes()
{
    constexpr float BEHIND_FACE = 0.13f; // metres: the middle of the head turns less
    constexpr double TURNS = 3;          // per second
    // Must come before the loop over the labels, since they all add their lines to the same
    // overlays.
    for (auto& edges : oielist) {
        edges->StartAdding();
        edges->SetEnabled(true);
    }
    const auto& head = *Pelmora::GetHeadTransform();
    const Transform& model = *TheModel().transform;
    const double passed = Timed::time() - std::exchange(last_update, Timed::time());
    View view;
    view.scale = FetchTextScale();
    view.eye = head.Position() - BEHIND_FACE * head.Forward();
    view.eye_in_model = model.PointToLocal(view.eye);
    // Makes the turning independent of the frame rate: after 1/60 s about 0.95 of the angle is
    // left, after a second about 0.05. The limit keeps a clock that steps back from enlarging the
    // angle.
    view.decay = std::min(float(std::exp(-TURNS * passed)), 1.0f);
    view.letters = display_scale * view.scale.text;
    view.to_model = glm::conjugate(model.Rotation());
    for (auto& label : display)
        Orient(*label, view);
}

void TextNotes::Orient(TextNoteDisplay& label, const View& view)
{
    const Transform& model = *TheModel().transform;
    const Vector3 foot = model.PointToWorld(label.textpivot());
    const Vector3 leader = model.VectorToWorld(label.textpivot() - label.arrowend());
    const Vector2 sight(foot.x - view.eye.x, foot.z - view.eye.z), level(leader.x, leader.z);
    const float distance = glm::length(sight);
    // Compares the sine of the level angle between sight and leader with sideextra. A text on the
    // right has -0.07 there and stays until the sine is down to that; one on the left has 0.07 and
    // changes only above it. So a text near the line of sight does not flicker between the sides.
    // An upright leader gives 0 on both sides of the comparison for a new label, and so the left.
    const bool to_the_right =
        sight.y * level.x - sight.x * level.y > glm::length(level) * distance * label.sideextra;
    const float width = label.TextSize().x;
    // A new text faces the eye with its beginning, and then turns until its middle does.
    const bool is_new = label.sideextra == 0;
    // The angle from the text's beginning to its middle. A text 0.5 wide seen from a distance of 1
    // gives asin(0.25), about 14.5 degrees; the limit of 0.5 stops at 30 degrees for wide or near
    // texts. Straight above or below the foot there is no distance to divide by.
    const float half = is_new || !(distance > 0)
                           ? 0
                           : std::asin(std::min(width * display_scale / 2 / distance, 0.5f));
    float yaw = std::atan2(sight.x, sight.y) + (to_the_right ? half : -half);
    const float side = to_the_right ? -SIDE : SIDE;
    // Only a label that stays on its side turns gradually. A new one, or one that changes sides,
    // takes the final angle at once.
    if (side == label.sideextra) {
        const Vector3 forward = label.transform->Forward();
        // The remainder makes it turn the short way: from 350 degrees to a target of 10 it yields
        // -20, not 340, and with a decay of 0.95 the label then stands at 351.
        const float left = std::remainder(std::atan2(forward.x, forward.z) - yaw, float(2 * M_PI));
        yaw += view.decay * left;
    } else {
        label.sideextra = side;
        label.mesh->style.align = to_the_right ? Align::UpperLeft : Align::UpperRight;
        // The text now extends to the other side of its origin, so its box has to be moved before
        // the next pick.
        colliders_up_to_date = false;
    }
    const Quaternion turned = glm::angleAxis(yaw, Vector3(0, 1, 0));
    const Quaternion turned_in_model = view.to_model * turned;
    // Points from the text back towards the foot and beyond, which is why it is subtracted below.
    // At a global scale of 1 the text begins 0.112 from the foot and the loudspeaker stands at
    // 0.0875.
    const Vector3 off = turned * Vector3(side * view.scale.global, 0, 0);
    const Vector3 lift(0, LIFT * view.scale.global, 0);
    // Below the model's root, so in its coordinates.
    label.transform->SetLocalPosition(model.PointToLocal(foot - TEXT_AT * off + lift));
    label.transform->SetLocalRotation(turned_in_model);
    label.transform->SetLocalScale(Vector3(view.letters));

    const bool highlighted = label.highlighted_index >= Highlighted::Select;
    // Has to be settled before the colour, the leader and the group's box below, which all go by
    // this index.
    if (highlighted && Frame::Number() > label.highlight_end_frame)
        label.highlighted_index = Highlighted::Plain;
    label.mesh->color = text_colors[size_t(label.highlighted_index)];
    DrawLeader(label, view, model.PointToLocal(foot - off));

    const bool selected = label.highlighted_index == Highlighted::Select;
    const bool in_opened_group = label.entity_ggeom->is_active_self();
    if (selected && !in_opened_group)
        DrawGroup(label);
    // In the opened group a selected label shows the loudspeaker even without a sound.
    label.ActivateLoudspeaker(label.has_sound || (selected && in_opened_group));
    if (auto icon = label.loudspeakerPointer) {
        icon->transform->SetLocalPosition(model.PointToLocal(foot - LOUDSPEAKER_AT * off));
        icon->transform->SetLocalRotation(turned_in_model);
        icon->transform->SetLocalScale(Vector3(LOUDSPEAKER_SIZE * view.scale.text));
    }
}

void TextNotes::DrawLeader(TextNoteDisplay& label, const View& view, Vector3 stub_end)
{
    O_InstancedEdgesBase& edges = *oielist[size_t(label.highlighted_index)];
    const Vector3 foot = label.textpivot(), end = label.arrowend();
    // A label without a leader shows its stub only while it is highlighted.
    if (label.HasLeader() || label.highlighted_index >= Highlighted::Select)
        edges.Add(foot, stub_end);
    if (!label.HasLeader())
        return;
    edges.Add(end, foot);
    if (label.style == Style::Arrow) {
        const auto [one, other] = ArrowHead(foot, end, view.eye_in_model, view.scale.text);
        edges.Add(end, one);
        edges.Add(end, other);
    } else if (auto dot = label.dotMeshRenderer) {
        const float largest = ARROW * view.scale.text;
        // From 0 to 1: full size once the leader is twice as long as ARROW at this scale. At scale
        // 1 a leader of 0.03 gives 0.75.
        const float size = std::min(glm::distance(foot, end) * 0.5f, largest) / largest;
        dot->materials = {
            SelectionAssets::GetUnlitMaterial(text_colors[size_t(label.highlighted_index)])};
        dot->transform->SetLocalPosition(end);
        dot->transform->SetLocalScale(Vector3(DOT_SIZE * view.letters * size));
    }
}

void TextNotes::DrawGroup(const TextNoteDisplay& label)
{
    const GroupGeometry& group = *label.entity_ggeom;
    // If the geometry is busy, the box is merely left out of this frame; the next one tries again.
    if (auto access = TheModel().geometry->TryReadAccess())
        OverlayDrawing::OverlayBoxEdges(
            *oielist[size_t(Highlighted::Select)],
            NotAlignedBounds(access->ComputeBounds(*group.gdef->cdef), group.matrix()));
}

// ── Under a hand ──

Ref<TextNoteDisplay>
TextNotes::GetTextNoteDisplayById(int id, const std::shared_ptr<GroupGeometry>& ggeom) const
{
    for (auto& label : display)
        if (label->entity_id == id && label->entity_ggeom == ggeom)
            return label;
    return {};
}

void TextNotes::Highlight(TextNoteDisplay& label, bool for_erase)
{
    if (label.IsGrayedOut())
        return;
    label.highlighted_index = for_erase ? Highlighted::Delete : Highlighted::Select;
    // Whoever highlights has to repeat it while it should last, because Orient sets the label back
    // to plain after this frame.
    label.highlight_end_frame = Frame::Number() + 2;
}

bool TextNotes::EnableCollidersOnTextNotes()
{
    constexpr float BETWEEN_LINES = 5; // of a text's height that nobody sees
    if (display.empty() || colliders_up_to_date)
        return colliders_up_to_date;
    // Assumed true, then taken back by any label that is not ready. For the two frames after an
    // update the boxes stay off, and PickTextEntity finds nothing.
    colliders_up_to_date = !IsImmediatelyAfterUpdate();
    for (auto& label : display) {
        auto box = label->object->Get<BoxCollider>();
        const bool ready = label->sideextra != 0 && !IsImmediatelyAfterUpdate();
        box->SetEnabled(ready && !label->IsGrayedOut());
        if (!ready)
            colliders_up_to_date = false;
        const Vector2 size = label->TextSize();
        // The label's origin is the upper corner next to the foot, so the box lies below it, and
        // to the right when sideextra is negative.
        box->center = Vector3((label->sideextra < 0 ? 0.5f : -0.5f) * size.x, -0.5f * size.y, 0);
        box->size = Vector3(size.x, size.y - BETWEEN_LINES, 1);
    }
    return colliders_up_to_date;
}

// How near the place is to a label's part; below 0 within its text. None: no part of a label.
static std::optional<float> Score(const Collider& collider, Vector3 place)
{
    if (auto box = dynamic_cast<const BoxCollider*>(&collider)) {
        const Vector3 from_middle =
            glm::abs(collider.transform->PointToLocal(place) - Vector3(box->center));
        // Depth does not count. In a box of 100 by 20, a place 10 and 4 from the middle gives
        // max(-40, -6), so -6: the distance to the nearest edge, negative. A place within a text
        // thus beats every sphere, whose score is at least 0.
        const Vector3 beyond = from_middle - Vector3(box->size) * 0.5f;
        return std::max(beyond.x, beyond.y);
    }
    if (auto sphere = dynamic_cast<const SphereCollider*>(&collider))
        return glm::distance(place, collider.transform->PointToWorld(sphere->center));
    return std::nullopt;
}

std::optional<TextNotes::Pick> TextNotes::PickTextEntity(Vector3 place)
{
    if (!EnableCollidersOnTextNotes())
        return std::nullopt;
    std::optional<Pick> best;
    float best_score = std::numeric_limits<float>::infinity();
    for (auto& collider : Physics::OverlapSphere(place, SNAP_DISTANCE * GetClampedGlobalScale(),
                                                 1u << TEXT_NOTE_LAYER, true)) {
        const auto score = Score(*collider, place);
        if (!score || *score >= best_score)
            continue;
        auto labels = collider->object->Below<TextNoteDisplay>();
        if (labels.empty() && collider->object->Get<O_Pointer>()) // a loudspeaker, beside it
            labels = collider->transform->Parent()->object->Below<TextNoteDisplay>();
        if (labels.empty() || labels[0]->IsGrayedOut())
            continue;
        best = Pick{labels[0], collider};
        // Set only once the label is accepted, so a nearer grayed label cannot keep out an active
        // one behind it.
        best_score = *score;
    }
    return best;
}
