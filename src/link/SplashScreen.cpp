/*
 * Drives one set of loading bars, repeated on several canvases, from three sources of progress. A
 * load begins with ShowSplashScreen, which resets the counters and enters Step1; the end of the
 * geometry records leads to Step2, and the model's appearance to Step3. The index reports its
 * progress through a single atomic number, which OnFrame picks up. OnFrame ends the load once the
 * level is Step3 and both the index and the textures carry the ALL_ARRIVED mark, whichever came
 * first.
 */
#include "link/SplashScreen.h"

#include "core/Offered.h"
#include "engine/scene/Template.h"
#include "link/CreateBase.h"
#include "link/ICloudSide.h"
#include "link/IUserSide.h"
#include "link/NetworkConn.h"
#include "link/StatEvent.h"
#include "link/WaitAnimation.h"

using namespace engine;

ENGINE_COMPONENT(SplashScreen)

// The template is made for somebody who stands in the room's middle and looks ahead.
static void StandBeforePerson(Transform& screen)
{
    constexpr float EYES = 1.6f; // metres above the ground
    const Ref<Transform> head = UserHead();
    const Vector3 at = head->Position(), ahead = head->Forward();
    // The height follows the head: eyes at 1.75 put the screen's origin at 0.15, and eyes at 1.2
    // put it at -0.4, so the content keeps its place relative to the eyes.
    screen.SetPosition({at.x, at.y - EYES, at.z});
    // Only the heading counts. With the y part left in, a person who looks down would get a tilted
    // screen.
    screen.SetRotation(Look({ahead.x, 0, ahead.z}));
}

void SplashScreen::Start()
{
    const auto canvases = transform->Children();
    if (canvases.empty())
        throw std::logic_error("the loading screen has no canvas");
    const Ref<Transform> master = canvases[0];
    // The first canvas holds the content and the others get copies. The names are carried over
    // because the parts are looked up by path below, so the copying has to come first.
    for (size_t i = 1; i < canvases.size(); i++)
        for (Ref<Transform> child : master->Children())
            if (child->object != collaborationCode)
                Instantiate(child->object, canvases[i])->name = child->object->name;

    for (Ref<Transform> canvas : canvases) {
        // A canvas of this mode is switched off and stays out of splash_screens, so no later
        // update touches it.
        if (canvas->object->Get<Canvas>()->mode == CanvasMode::Screen) {
            canvas->object->SetActive(false);
            continue;
        }
        auto part = [&canvas](const char* path) {
            auto found = canvas->Find(path);
            if (!found)
                throw std::logic_error("the loading screen has no " + std::string(path));
            return found->object;
        };
        splash_screens.push_back(
            {part("GeometryScrollbar1")->Get<Scrollbar>(),
             part("GeometryScrollbar2")->Get<Scrollbar>(),
             part("TextureScrollbar")->Get<Scrollbar>(), part("GeometryScrollbar2/GeometryImage"),
             part("TextureScrollbar/Sliding Area"), part("InfoText")->Get<Text>()});
    }
    Show(ShowLevel::None);
    object->SetActive(false);
    Offer<ILoadingScreen>(this);
}

void SplashScreen::OnDestroyed()
{
    TakeBack<ILoadingScreen>(this);
}

// The comparisons rely on the numeric order of ShowLevel: Ready (1) lies below Step1 (2) and so
// hides the bars as None does, while Step3 (4) keeps what Step1 and Step2 have shown. A new level
// must fit into this order.
void SplashScreen::Show(ShowLevel level)
{
    for (Splash& splash : splash_screens) {
        splash.scrollbar->object->SetActive(level >= ShowLevel::Step1);
        splash.scrollbarT->object->SetActive(level >= ShowLevel::Step1);
        splash.scrollbar2->object->SetActive(level >= ShowLevel::Step2);
        splash.textureSlidingArea->SetActive(level >= ShowLevel::Step2);
        splash.whiteBoxIcon->SetActive(level == ShowLevel::Step3);
        switch (level) {
        case ShowLevel::None:
            break;
        case ShowLevel::Ready:
            splash.infoText->text = "Ready";
            break;
        case ShowLevel::Step1:
            splash.infoText->text = "Loading geometry...";
            break;
        case ShowLevel::Step2:
            splash.infoText->text = "Processing geometry...";
            break;
        case ShowLevel::Step3:
            splash.infoText->text = "Loading textures...";
            break;
        }
    }
    if (collaborationCode)
        collaborationCode->SetActive(level == ShowLevel::None);
    show_level = level;
}

void SplashScreen::SetBars(Ref<Scrollbar> Splash::* bar, float size)
{
    for (Splash& splash : splash_screens)
        (splash.*bar)->SetHandleSize(size);
}

// ── The steps of a load ──

void SplashScreen::ShowSplashScreen(int cdefs, ISession* mp_session)
{
    num_cdef_estimates = cdefs;
    received_cdefs = num_textures = received_textures = 0;
    // An ALL_ARRIVED left from the load before would let OnFrame take the new index for complete.
    fraction_bvhgroups_estimate = 0;
    for (auto bar : {&Splash::scrollbar, &Splash::scrollbar2, &Splash::scrollbarT})
        SetBars(bar, 0);
    StandBeforePerson(*transform);
    object->SetActive(true);
    Show(ShowLevel::Step1);
    SceneLoader::Get<WaitAnimation>()->StartWaitAnimation(false);
    if (mp_session)
        mp_session->DoneStartingUp();
    ShowCollabScreenNote(mp_session != nullptr);
}

void SplashScreen::ProgressReceiveCDef()
{
    received_cdefs++;
    // With 40 announced, the 10th record gives 0.25 and the 41st moves nothing. The test also
    // prevents a division by zero, and it fails once the estimate has become ALL_ARRIVED.
    if (received_cdefs <= num_cdef_estimates)
        SetBars(&Splash::scrollbar,
                static_cast<float>(received_cdefs) / static_cast<float>(num_cdef_estimates));
}

void SplashScreen::CompleteReceivedAllCDefs(int textures)
{
    // A repeated call, such as the one from CompleteLoadingModel, must not throw the level back
    // from Step3 to Step2.
    if (show_level != ShowLevel::Step1)
        return;
    num_cdef_estimates = ALL_ARRIVED;
    SetBars(&Splash::scrollbar, 1);
    Show(ShowLevel::Step2);
    // The textures can be complete before the geometry is. Their mark must then survive, or
    // OnFrame would never see the end of the load.
    if (num_textures != ALL_ARRIVED)
        num_textures = textures;
}

void SplashScreen::CompleteLoadingModel()
{
    // Makes up for an end of records that was not announced, and then expects no textures; after
    // Step1 it changes nothing. At None or Ready neither call has an effect, so no finished load
    // is reopened.
    CompleteReceivedAllCDefs(0);
    if (show_level == ShowLevel::Step2)
        Show(ShowLevel::Step3);
}

void SplashScreen::ProgressReceiveTexture()
{
    received_textures++;
    if (received_textures <= num_textures)
        SetBars(&Splash::scrollbarT,
                static_cast<float>(received_textures) / static_cast<float>(num_textures));
}

void SplashScreen::CompleteReceivedAllTextures()
{
    num_textures = ALL_ARRIVED;
    SetBars(&Splash::scrollbarT, 1);
}

void SplashScreen::OnFrame()
{
    // AllComplete only sets Ready, and the object goes off at the next call, so the word stays for
    // a frame.
    if (show_level == ShowLevel::Ready) {
        object->SetActive(false);
        return;
    }
    if (show_level != ShowLevel::Step2 && show_level != ShowLevel::Step3)
        return;
    // Read once, because the value may change between the two tests. A share is above 0, while 0
    // means nothing to show yet; ALL_ARRIVED is negative and therefore misses the first branch.
    const float fraction = fraction_bvhgroups_estimate;
    if (fraction > 0) {
        SetBars(&Splash::scrollbar2, fraction);
    } else if (fraction == ALL_ARRIVED && show_level == ShowLevel::Step3) {
        if (num_textures == ALL_ARRIVED)
            AllComplete();
        else
            SetBars(&Splash::scrollbar2, 1);
    }
}

void SplashScreen::AllComplete()
{
    Show(ShowLevel::Ready);
    ShowCollabScreenNote(false);
    SceneLoader::Get<WaitAnimation>()->HideWaitAnimation();
}

void SplashScreen::ShowCollabScreenNote(bool active)
{
    // The old note goes first, so repeated calls never leave two, and a load without a session
    // removes what an earlier one left.
    if (collab_screen_note)
        Destroy(collab_screen_note);
    collab_screen_note = nullptr;
    if (active && collabScreenNotePrefab)
        collab_screen_note = Instantiate(collabScreenNotePrefab);
}

// ── What the geometry says ──

void SplashScreen::Th_SetBVHTreeEstimate(int count, int estimated_total)
{
    // 30 groups of an estimated 120 give 0.25. An estimate of 0 counts as 1, which prevents a
    // division by zero.
    fraction_bvhgroups_estimate =
        static_cast<float>(count) / static_cast<float>(std::max(estimated_total, 1));
}

void SplashScreen::Th_BVHTreeComplete()
{
    fraction_bvhgroups_estimate = ALL_ARRIVED;
}

void SplashScreen::PingCounter(const std::string& name, double value)
{
    StatEvent::PingCounter(name, value);
}

void SplashScreen::ShowWarningBox(const std::string& title, const std::string& text)
{
    NetworkConn::ShowMessageBox(
        {.title = title, .is_red = true, .text = text, .force_non_modal = true});
}

void SplashScreen::RefreshRenderingPage()
{
    if (auto user = Offered<IUserSide>())
        user->RefreshSettingsDialog();
}

void SplashScreen::StartLoadingModel(Ref<SceneObject> model)
{
    SceneLoader::Get<CreateBase>()->StartLoadingModel(model);
}

void SplashScreen::GotOriginalScale(Vector3 origin, Vector3 size)
{
    SceneLoader::Get<CreateBase>()->GotOriginalScale(origin, size);
}

bool SplashScreen::Loading()
{
    return SceneLoader::Get<CreateBase>()->IsLoadingModel();
}
