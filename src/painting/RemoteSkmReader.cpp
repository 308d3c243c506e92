#include "painting/RemoteSkmReader.h"

#include "core/SceneLoader.h"
#include "link/NetworkConn.h"

using namespace engine;

namespace {

struct SkmDirectory {
    std::string dirpath; // with its last separator
    std::vector<std::string> basenames;
};
struct Shared {
    std::vector<SkmDirectory> all_skm_dirs;
    bool all_skm_dirs_valid = false;
    std::map<std::string, std::shared_ptr<PendingLoading>> pendings; // by path
};
RunState<Shared> shared;

} // namespace

void PendingLoading::Arrive(std::vector<uint8_t> picture)
{
    std::lock_guard hold(lock);
    bytes = std::move(picture);
}
std::optional<std::vector<uint8_t>> PendingLoading::Take()
{
    std::lock_guard hold(lock);
    return std::exchange(bytes, std::nullopt);
}

SplitPath::SplitPath(std::string_view path)
{
    const size_t last = path.find_last_of("/\\");
    const size_t begin = last == path.npos ? 0 : last + 1;
    folder = path.substr(0, begin);
    name = path.substr(begin);
}

// ── What the desktop tells ──

void RemoteSkmReader::Initialize()
{
    shared->all_skm_dirs_valid = false;
}

void RemoteSkmReader::CommandSkmLoaded(const QCommand& command)
{
    const std::span<const uint8_t> raw(command.rawdata.data(), command.rawdata.size());
    if (command.name.empty()) {
        LoadSkmDirectories({reinterpret_cast<const char*>(raw.data()), raw.size()});
        return;
    }
    if (auto asked = shared->pendings.extract(command.name))
        asked.mapped()->Arrive({raw.begin(), raw.end()});
}

// One file a line; those of a folder follow each other.
void RemoteSkmReader::LoadSkmDirectories(std::string_view list)
{
    auto& folders = shared->all_skm_dirs;
    folders.clear();
    for (size_t end; (end = list.find('\n')) != list.npos; list.remove_prefix(end + 1)) {
        const SplitPath path(list.substr(0, end));
        if (folders.empty() || folders.back().dirpath != path.folder)
            folders.push_back({std::string(path.folder), {}});
        folders.back().basenames.emplace_back(path.name);
    }
    shared->all_skm_dirs_valid = true;
}

// ── What pages ask ──

Task RemoteSkmReader::LoadAndWaitDirectoryNames()
{
    if (shared->all_skm_dirs_valid)
        co_return;
    const bool asked =
        SceneLoader::Get<NetworkConn>()->ExecuteDirectOperation(NewRecord<KSkmLoad>());
    if (!asked)
        co_return;
    std::function<bool()> known = [] { return shared->all_skm_dirs_valid; };
    co_await Until(known);
}

std::vector<std::string> RemoteSkmReader::GetSkmDirNames() const
{
    std::vector<std::string> names;
    if (!shared->all_skm_dirs_valid)
        return names;
    for (const SkmDirectory& folder : shared->all_skm_dirs) {
        std::string_view path = folder.dirpath;
        while (path.ends_with('/') || path.ends_with('\\'))
            path.remove_suffix(1);
        names.emplace_back(SplitPath(path).name);
    }
    return names;
}

std::vector<std::string> RemoteSkmReader::GetSkmFiles(int dirindex) const
{
    std::vector<std::string> files;
    if (dirindex < 0 || size_t(dirindex) >= shared->all_skm_dirs.size())
        return files; // the list has changed since the page was chosen
    const SkmDirectory& folder = shared->all_skm_dirs[size_t(dirindex)];
    for (const std::string& name : folder.basenames)
        files.push_back(folder.dirpath + name);
    return files;
}

void RemoteSkmReader::TriggerLoadThumbnails(std::vector<std::shared_ptr<PendingLoading>> pending)
{
    for (auto& one : pending) {
        auto record = NewRecord<KSkmLoad>();
        record->name = one->filepath;
        shared->pendings[one->filepath] = one;
        SceneLoader::Get<NetworkConn>()->ExecuteDirectOperation(record);
    }
}
