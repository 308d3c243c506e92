#include "cloud/HandFeatures.h"

#include <array>
#include <set>

#include "cloud/CloudModelDlg.h"
#include "core/MessageBox.h"
#include "core/RunState.h"
#include "core/SceneLoader.h"

namespace {

struct Feature {
    char code;
    const char *desc, *menu_text;
};
constexpr std::array<Feature, 5> FEATURES{
    {{'T', "teleport", "pinch: teleport"},
     {'R', "two hands", "two-handed pinch: move/rotate model"},
     {'I', "interact", "pinch: interact with animated objects"},
     {'C', "cloud", "look at your palm: open cloud dialog box"},
     {'D', "click", "index finger: click in dialog boxes (experimental)"}}};

constexpr const char *STORED = "unity_hand_tracking_features2",
                     *OLDER = "unity_hand_tracking_features";

RunState<std::optional<std::string>> switched_on; // none: not read yet

} // namespace

std::string HandFeatures::GetHandTrackingFeatures()
{
    if (!*switched_on) {
        *switched_on = MessageBox::ReadRegistry(STORED, "default");
        if (**switched_on == "default")
            *switched_on = MessageBox::ReadRegistry(OLDER, "I") + "R";
    }
    return **switched_on;
}

bool HandFeatures::GetHandTrackingFeature(int htf)
{
    return GetHandTrackingFeatures().find(FEATURES.at(size_t(htf)).code) != std::string::npos;
}

void HandFeatures::SetHandTrackingFeature(int htf, bool value)
{
    const char code = FEATURES.at(size_t(htf)).code;
    std::string features = GetHandTrackingFeatures();
    if (!value)
        std::erase(features, code);
    else if (!GetHandTrackingFeature(htf))
        features += code;
    *switched_on = features;
    SceneLoader::OneShotEvent([] {
        if (auto dialog = CloudModelDlg::Current())
            dialog->UpdateHandTrackingFeatures();
    });
    MessageBox::WriteRegistry(STORED, features);
}

std::string HandFeatures::Summary()
{
    std::string text;
    std::set<char> taken;
    for (char code : GetHandTrackingFeatures())
        for (const Feature& feature : FEATURES)
            if (feature.code == code && taken.insert(code).second)
                text += (text.empty() ? "" : ", ") + std::string(feature.desc);
    return taken.empty()                     ? "no extra features enabled"
           : taken.size() == FEATURES.size() ? "all features enabled"
                                             : text;
}

std::vector<PopupMenuItem> HandFeatures::MenuItems()
{
    std::vector<PopupMenuItem> items;
    for (int htf = 0; htf < int(FEATURES.size()); ++htf) {
        const bool checked = GetHandTrackingFeature(htf);
        items.emplace_back(FEATURES[size_t(htf)].menu_text, PopupMenuItem::CheckedIf(checked),
                           [htf, checked] { SetHandTrackingFeature(htf, !checked); });
    }
    items.emplace_back("hands visible in other headsets (always on)",
                       PopupMenuItem::ECheckbox::Checked, PopupMenuItem::Action());
    return items;
}
