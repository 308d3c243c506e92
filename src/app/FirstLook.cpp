#include "app/FirstLook.h"

#include "core/Offered.h"
#include "engine/frame/Frame.h"
#include "engine/xr/Xr.h"
#include "link/NetworkConn.h"
#include "link/SplashScreen.h"
#include "model/Model.h"
#include "navigation/IRally.h"
#include "navigation/Teleporting.h"

using namespace engine;

namespace {

bool ModelHasItsPlace()
{
    return TeleportingBase::got_any_teleports_since_last_clear() !=
               INavigationSide::Teleports::NotYet &&
           TeleportingBase::IsQueueEmpty();
}

// A new model stands in the middle of the room, where most people do as well.
void PutBeforePerson(Model& model)
{
    constexpr float FREE = 0.35f; // metres between the person and the model's edge
    const Bounds bounds = model.GetWorldBoundsIncludingY0();
    const Vector3 ahead = Normalized(LookDirection() * Vector3(1, 0, 1));
    const float half = glm::dot(glm::abs(ahead), bounds.extents);
    const Vector3 way =
        Camera::Main()->transform->Position() + ahead * (half + FREE) - bounds.center;
    model.transform->SetPosition(model.transform->Position() + way * Vector3(1, 0, 1));
    model.MovedOrScaled(false, true);
}

bool AnyHandPresses()
{
    for (int i : {0, 1})
        if (const HandState hand = TheDevice().Hand(i);
            hand.trigger > 0.5f || hand.grip || hand.primary || hand.secondary)
            return true;
    return false;
}

void PutPersonAt(const Camera::Viewpoint& place)
{
    const auto transform = Camera::Main()->transform;
    transform->SetPosition(place.position);
    transform->SetRotation(place.rotation);
}

} // namespace

bool ModelIsThere()
{
    for (auto& link : FindAll<NetworkConn>(true))
        for (auto& splash : FindAll<SplashScreen>(true))
            return link->model_is_updating == false &&
                   splash->Level() <= SplashScreen::ShowLevel::Ready;
    return false;
}

SnapshotFrom WholeModelInView(float field_of_view, float aspect)
{
    // Each person of a session looks from another side, and so sees the others across the model.
    const auto others = Offered<IRally>();
    const auto turn = others ? others->TurnAmongPlayers() : std::nullopt;
    const float side = float(turn.value_or(0) * 360);
    const Vector3 ahead = Euler({0, side, 0}) * Normalized({-0.5f, -0.45f, 0.75f});

    const Bounds bounds = FindAll<Model>().at(0)->GetWorldBoundsIncludingY0();
    const Quaternion rotation = Look(ahead);
    constexpr float FILLED = 0.9f; // of the picture, by the corner that reaches farthest
    const float up = FILLED * std::tan(glm::radians(field_of_view) / 2), right = up * aspect;
    float distance = 0; // from the middle
    for (int corner = 0; corner < 8; corner++) {
        const Vector3 side(corner & 1 ? 1 : -1, corner & 2 ? 1 : -1, corner & 4 ? 1 : -1);
        const Vector3 seen = glm::inverse(rotation) * (side * bounds.extents);
        distance =
            std::max({distance, std::abs(seen.x) / right - seen.z, std::abs(seen.y) / up - seen.z});
    }
    SnapshotFrom from;
    from.field_of_view = field_of_view;
    from.place.rotation = rotation;
    from.place.position = bounds.center - ahead * distance;
    return from;
}

FirstLook::FirstLook(bool demo)
{
    model_begins = Model::Begins().Add([this] {
        model_is_new = true;
        sight.reset();
        if (in_room && Camera::Main())
            PutPersonAt(*in_room); // it is there again until the model shows
    });
    before_render = Frame::before_render.Add([this, demo] {
        if (!model_is_new || !Camera::Main() || !ModelIsThere() || !ModelHasItsPlace())
            return;
        if (!TheDevice().Present())
            LookAtModel();
        else if (demo)
            BringModel();
    });
}
FirstLook::~FirstLook()
{
    Model::Begins().Remove(model_begins);
    Frame::before_render.Remove(before_render);
}

void FirstLook::LookAtModel()
{
    model_is_new = false;
    Model& model = *FindAll<Model>().at(0);
    if (model.GetWorldBoundsIncludingY0().extents == Vector3(0))
        return; // there is nothing in it yet
    // The camera may come to stand outside the room, whose walls would hide a large model.
    model.WarehouseDisappearsIfHighlyOutOfBounds();
    const auto camera = Camera::Main();
    if (!in_room)
        in_room = camera->View();
    PutPersonAt(WholeModelInView(camera->field_of_view, camera->Aspect()).place);
}

void FirstLook::BringModel()
{
    if (!TheDevice().Head().tracked)
        return;
    Model& model = *FindAll<Model>().at(0);
    if (!sight || sight->IsLost(model.GetWorldBoundsIncludingY0())) {
        PutBeforePerson(model);
        sight.emplace();
    }
    model_is_new = !AnyHandPresses(); // whoever has begun to work knows where it is
}
