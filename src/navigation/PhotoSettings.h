#pragma once
// What people have chosen for photos. Each preference is read at the first question. Main thread.

struct ImageResolutionSettings {
    int width = 0, height = 0;
    // Of videos only:
    int framerate = 0;
    int compression_level = 0; // 1: fast, 2: small
    int no_audio = 0;          // 0: with sound, 1: in files of its own, 2: without

    // 16:9, with an even width.
    ImageResolutionSettings WithHeight(int height) const;
    bool operator==(const ImageResolutionSettings&) const = default;
};

struct PhotoSettings {
    static constexpr int DEFAULT_HFOV = 100, MIN_HFOV = 15, MAX_HFOV = 160; // degrees

    static int GetHorizontalFieldOfView();
    static void SetHorizontalFieldOfView(int degrees);
    static ImageResolutionSettings GetImageResolutionSettings(bool video);
    static void StoreImageResolutionSettings(bool video, const ImageResolutionSettings& settings);
    static bool GetSavePhotosRemotely(); // on the desktop, when there is one
    static void SetSavePhotosRemotely(bool remotely);
};
