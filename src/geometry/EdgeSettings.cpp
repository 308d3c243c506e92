// How the user's rendering and edge settings reach the renderer.

#include "core/Offered.h"
#include "core/Options.h"
#include "core/SceneLoader.h"
#include "geometry/GeomBkgndThread.h"
#include "geometry/Geometry.h"
#include "geometry/ILoadingScreen.h"
#include "geometry/IModelFeed.h"

namespace {

EdgeStyle EdgeStyleFromOptions()
{
    unsigned opts = GetOptionEdgeColors() ? unsigned(EdgeStyle::ColoredEdges) : 0;
    if (GetOptionEdgeProfiles())
        opts |= EdgeStyle::DrawThickProfiles | EdgeStyle::ComputeProfileEdges |
                EdgeStyle::DrawStandaloneEdgesThicker;

    float width_on_face = 0, section_plane_width = 1;
    switch (GetOptionEdgeStyle()) {
    case EEdgeStyle::OnFace:
        opts |= EdgeStyle::DrawEdgesOnFaces;
        width_on_face = GetOptionEdgeWidth();
        section_plane_width = width_on_face + 1;
        break;
    case EEdgeStyle::Standalone:
        opts |= EdgeStyle::DrawHQEdges;
        if (GetOptionDashedEdges())
            opts |= EdgeStyle::DrawHiddenAsDashedHQEdges;
        section_plane_width = 2;
        break;
    default:
        break;
    }

    float alpha = 0, max_distance = 0;
    if (const SBackfaces backfaces = GetOptionEdgeBackfaces(); backfaces.enabled) {
        opts |= EdgeStyle::DrawTransparencyStandaloneEdges;
        if (backfaces.profilesonly)
            opts |= EdgeStyle::DrawTransparencyProfiles | EdgeStyle::ComputeProfileEdges;
        else if (opts & EdgeStyle::DrawHQEdges)
            opts |= EdgeStyle::DrawTransparencyHQEdges;
        alpha = backfaces.alpha;
        if (std::isfinite(backfaces.maxdist) && backfaces.maxdist > 0) {
            opts |= EdgeStyle::FadeOutTransparency;
            max_distance = backfaces.maxdist;
        }
    }
    return {opts, width_on_face, alpha, max_distance, section_plane_width};
}

} // namespace

void Geometry::UpdateEdgeStyle()
{
    const EdgeStyle style = EdgeStyleFromOptions();
    huge_sketch->SetHighQuality(HighQualitySetting() && !tutorial);
    huge_sketch->SetActiveEdgeStyle(style);
    bkgnd_thread->RShowOutlines(style.opts & EdgeStyle::ComputeProfileEdges);
    huge_sketch->SetGlobalAmbientLight(AmbientLightPercentageSetting() / 100.0f,
                                       std::pow(Contrast() / 100.0f, 1.4f));
    huge_sketch->SetFastSSAO(AmbientOcclusionPercentageSetting() * 0.01f);
    if (style.opts & EdgeStyle::ColoredEdges)
        WarnIfOverflowEdgeColors();
}

void Geometry::WarnIfOverflowEdgeColors()
{
    SceneLoader::OneShotEvent([weak = weak_from_this()] {
        auto geometry = weak.lock();
        if (!geometry || !geometry->overflow_edge_colors || geometry->overflow_edge_colors_reported)
            return;
        geometry->overflow_edge_colors_reported = true;
        auto screen = Offered<ILoadingScreen>();
        if (!screen)
            return;
        SceneLoader::OneShotEvent([] {
            if (auto screen = Offered<ILoadingScreen>())
                screen->RefreshRenderingPage();
        });
        screen->ShowWarningBox("Too many edge colors",
                               "Quorvane is limited to 240 different edge materials. There are "
                               "more in this model. Some "
                               "edges will appear black instead of colored.");
    });
}
