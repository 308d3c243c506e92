#pragma once
// What lies behind everything: a sky, a plain colour, a picture of one's own, or the real room
// around the user.
//
// Main thread.

#include <filesystem>
#include <optional>
#include <string>
#include <utility>

#include "engine/scene/Value.h"

struct SkyboxPicker {
    static constexpr int DEFAULT_SKY = 0, SKY_WITHOUT_CLOUDS = 1, PASSTHROUGH = 32;
    static void SetDefaultSkybox(int mode); // any other number: the default sky

    // False, with the sky as it was: not a picture, or a side out of bounds.
    static bool SetCustomSkybox(const std::filesystem::path& filename);
    // The file of the picture that shows: takes the place of that one. Throws when it can't.
    static void MoveCustomSkyboxFile(const std::filesystem::path& to);
    static void FreeSkybox();
    static void SetUniformColor(std::optional<engine::Color> color);

    struct Orientation { // degrees
        double yaw = 0, pitch = 0;
    };
    static Orientation GetCustomSkyboxOrientation(bool save_reg); // to be stored: against the model
    static void SetCustomSkyboxOrientation(double yaw, double pitch);
    static void FixCustomSkyboxOrientation(); // after the model's root has turned

    static void LoadFromRegistry();
    static void SaveInRegistry();

    static bool CanEnablePassthrough() { return true; }
    static bool CustomSkybox();
    static bool CustomSkyboxTurnsWithModel();
    static std::string CustomSkyboxFilename();
    static int DefaultSkyboxMode();
    static bool AlwaysHideWarehouse(); // the real room shows instead
};
