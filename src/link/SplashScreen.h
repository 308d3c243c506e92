#pragma once
// Shows how far a model load has come: records of geometry, the spatial index, textures. The same
// content stands on several canvases. It also carries the geometry's messages to the desktop and
// the person (ILoadingScreen).

#include <atomic>
#include <vector>

#include "core/SceneLoader.h"
#include "engine/ui/Controls.h"
#include "geometry/ILoadingScreen.h"

class ISession;

class SplashScreen : public engine::Component, public IResourceWithStart, public ILoadingScreen {
public:
    enum class ShowLevel { None = 0, Ready = 1, Step1 = 2, Step2 = 3, Step3 = 4 };

    // ── Set in the template ──
    engine::Ref<engine::SceneObject> collaborationCode; // of the first canvas, shown at None only
    engine::Ref<engine::SceneObject> collabScreenNotePrefab;

    void ShowSplashScreen(int num_cdef_estimates, ISession* mp_session); // "clearmodel"
    void ProgressReceiveCDef();
    void CompleteReceivedAllCDefs(int num_textures);
    void CompleteLoadingModel(); // it is in the picture
    void ProgressReceiveTexture();
    void CompleteReceivedAllTextures();
    void Show(ShowLevel level);
    void AllComplete();
    void ShowCollabScreenNote(bool active);
    ShowLevel Level() const { return show_level; }

    // ── ILoadingScreen ──
    void Th_SetBVHTreeEstimate(int count, int estimated_total) override;
    void Th_BVHTreeComplete() override;
    void PingCounter(const std::string& name, double value) override;
    void ShowWarningBox(const std::string& title, const std::string& text) override;
    void RefreshRenderingPage() override;
    void StartLoadingModel(engine::Ref<engine::SceneObject> model) override;
    void GotOriginalScale(engine::Vector3 origin, engine::Vector3 size) override;
    bool Loading() override;

    void Start() override;
    void OnFrame() override;
    void OnDestroyed() override;

private:
    struct Splash {
        engine::Ref<engine::Scrollbar> scrollbar, scrollbar2, scrollbarT;
        engine::Ref<engine::SceneObject> whiteBoxIcon, textureSlidingArea;
        engine::Ref<engine::Text> infoText;
    };
    void SetBars(engine::Ref<engine::Scrollbar> Splash::* bar, float size);

    static constexpr int ALL_ARRIVED = -1;
    std::vector<Splash> splash_screens;
    ShowLevel show_level = ShowLevel::None;
    int num_cdef_estimates = 0, received_cdefs = 0; // announced; ALL_ARRIVED afterwards
    int num_textures = 0, received_textures = 0;
    std::atomic<float> fraction_bvhgroups_estimate = 0; // ALL_ARRIVED when the index is complete
    engine::Ref<engine::SceneObject> collab_screen_note;
};
BOOST_DESCRIBE_STRUCT(SplashScreen, (engine::Component),
                      (collaborationCode, collabScreenNotePrefab))
