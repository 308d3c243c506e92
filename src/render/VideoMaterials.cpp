#include "render/VideoMaterials.h"

#include <algorithm>

#include "engine/frame/Log.h"
#include "engine/platform/Files.h"
#include "geometry/HSMaterial.h"
#include "render/Materials.h"

using namespace engine;

BOOST_DESCRIBE_STRUCT(VideoMaterials, (), (videoPrefab))
ENGINE_COMPONENT(VideoMaterials)

namespace {

// Of the last part of a path from outside, with its dot. None unless it's plain letters and digits.
std::string SafeExtension(std::string_view path)
{
    path.remove_prefix(std::min(path.find_last_of("/\\") + 1, path.size()));
    const auto dot = path.rfind('.');
    if (dot == path.npos || path.size() - dot > 16)
        return {};
    const std::string_view extension = path.substr(dot + 1);
    const bool plain = std::all_of(extension.begin(), extension.end(), [](char c) {
        return (c >= '0' && c <= '9') || (c >= 'A' && c <= 'Z') || (c >= 'a' && c <= 'z');
    });
    return plain && !extension.empty() ? "." + std::string(extension) : "";
}

} // namespace

void VideoMaterials::ImportMaterialVideo(const QCommand& command)
{
    const auto srcmat = SceneLoader::Get<Materials>()->GetSourceMaterialByName(command.name);
    if (!srcmat)
        return;
    if (command.names.empty() || command.rawdata.empty()) {
        Log::Warning("A video without a name or without content for " + command.name);
        return;
    }
    Video video;
    video.tag_index = FreeTagIndex(srcmat);
    video.file = CacheFolder() /
                 ("video" + std::to_string(video.tag_index) + SafeExtension(command.names[0]));
    try {
        std::filesystem::create_directories(CacheFolder());
        SaveFile(video.file, {command.rawdata.data(), command.rawdata.size()});
    } catch (const std::filesystem::filesystem_error& failure) {
        Log::Warning("The video for " + command.name + " can't be kept: " + failure.what());
        return;
    }
    Video& current = instances[srcmat];
    if (current.file == video.file)
        current.file.clear();
    End(current);
    if (current.shown == current.player)
        video.shown = current.player;
    else if (current.player) {
        Destroy(current.player->object); // has never been shown
        video.shown = current.shown;
    }
    video.player = Instantiate(videoPrefab);
    video.player->file = video.file.string();
    current = video;

    const std::weak_ptr weak = srcmat;
    srcmat->must_free_video = [videos = Ref<VideoMaterials>(this), weak] {
        if (auto material = weak.lock(); videos && material)
            videos->Remove(material);
    };
    auto later = [videos = Ref<VideoMaterials>(this), weak, player = video.player](auto act) {
        return [=] {
            SceneLoader::OneShotEvent([=] {
                if (auto material = weak.lock(); videos && material && player)
                    (*videos.*act)(material, player);
            });
        };
    };
    video.player->on_prepared.Add(later(&VideoMaterials::Show));
    video.player->on_failed.Add(later(&VideoMaterials::GiveUp));
    video.player->Play();
}

int VideoMaterials::FreeTagIndex(const std::shared_ptr<SourceMaterial>& but_for) const
{
    for (int index = 0;; index++)
        if (std::none_of(instances.begin(), instances.end(), [&](const auto& other) {
                return other.first != but_for && other.second.tag_index == index;
            }))
            return index;
}

void VideoMaterials::Show(const std::shared_ptr<SourceMaterial>& srcmat, Ref<VideoPlayer> player)
{
    auto found = instances.find(srcmat);
    if (found == instances.end() || found->second.player != player)
        return;
    auto materials = SceneLoader::Get<Materials>();
    materials->ShowVideo(*srcmat, player->Picture());
    if (auto before = std::exchange(found->second.shown, player); before && before != player)
        materials->DestroyBehindFaces(before->object);
}

void VideoMaterials::GiveUp(const std::shared_ptr<SourceMaterial>& srcmat, Ref<VideoPlayer> player)
{
    auto found = instances.find(srcmat);
    if (found == instances.end() || found->second.player != player)
        return;
    Log::Warning("The video for " + srcmat->name + " can't be played");
    End(found->second);
}

void VideoMaterials::End(Video& video)
{
    if (video.player)
        video.player->Stop();
    std::error_code nobody_minds;
    if (!video.file.empty())
        std::filesystem::remove(std::exchange(video.file, {}), nobody_minds);
}

void VideoMaterials::Remove(const std::shared_ptr<SourceMaterial>& srcmat)
{
    auto found = instances.find(srcmat);
    if (found == instances.end())
        return;
    Video video = found->second;
    instances.erase(found);
    End(video);
    // The pictures go with their players, so first no face may show them.
    auto materials = SceneLoader::Get<Materials>();
    const auto front = srcmat->variants.Get()->front;
    if (video.shown && !srcmat->material_was_freed && front && front->texture &&
        front->texture->texture == video.shown->Picture())
        materials->ShowPlainAgain(*srcmat);
    for (auto player : {video.player, video.shown})
        if (player)
            materials->DestroyBehindFaces(player->object);
}

void VideoMaterials::RemoveTempFiles()
{
    while (!instances.empty())
        Remove(std::shared_ptr(instances.begin()->first));
}
