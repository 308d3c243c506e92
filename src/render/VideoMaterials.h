#pragma once
// Materials that show a video. Each has a player of its own, whose file lies in this run's cache
// folder for as long as it plays.
//
// Main thread.

#include <filesystem>
#include <map>
#include <memory>

#include "engine/audio/Video.h"
#include "engine/scene/Template.h"
#include "wire/QCommand.h"

class SourceMaterial;

class VideoMaterials : public engine::DataAsset {
public:
    engine::Ref<engine::VideoPlayer> videoPrefab;

    // "material_video": the file's name and bytes. The material keeps its look until the first
    // picture is there, and for good if there is none.
    void ImportMaterialVideo(const QCommand& command);
    void RemoveTempFiles(); // the program ends

private:
    struct Video {
        int tag_index = 0;
        std::filesystem::path file; // empty: there is none any more
        engine::Ref<engine::VideoPlayer> player;
        // What the material shows meanwhile: the last picture of the video before.
        engine::Ref<engine::VideoPlayer> shown;
    };
    std::map<std::shared_ptr<SourceMaterial>, Video> instances;

    int FreeTagIndex(const std::shared_ptr<SourceMaterial>& but_for) const;
    void Show(const std::shared_ptr<SourceMaterial>& srcmat,
              engine::Ref<engine::VideoPlayer> player);
    void GiveUp(const std::shared_ptr<SourceMaterial>& srcmat,
                engine::Ref<engine::VideoPlayer> player);
    void Remove(const std::shared_ptr<SourceMaterial>& srcmat);
    static void End(Video& video); // its last picture stays
};
