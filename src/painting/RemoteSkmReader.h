#pragma once
// Material libraries on the desktop's computer. All readers share what it has told: its folders
// until the next model, and the pictures that are on their way.

#include "painting/ISkmReader.h"
#include "wire/KBase.h"
#include "wire/QCommand.h"

class RemoteSkmReader : public ISkmReader {
public:
    struct KSkmLoad;

    static void Initialize(); // the folders are to be asked for again
    static void CommandSkmLoaded(const QCommand& command);

    engine::Task LoadAndWaitDirectoryNames() override;
    std::vector<std::string> GetSkmDirNames() const override;
    std::vector<std::string> GetSkmFiles(int dirindex) const override;
    void TriggerLoadThumbnails(std::vector<std::shared_ptr<PendingLoading>> pending) override;

private:
    static void LoadSkmDirectories(std::string_view list);
};

struct RemoteSkmReader::KSkmLoad : KBase {
    std::string cmd = "skm_load";
    std::string name; // the file whose picture is wanted; empty: the list of all files
};
BOOST_DESCRIBE_STRUCT(RemoteSkmReader::KSkmLoad, (KBase), (cmd, name))

// "C:/lib/A/x.skm" becomes "C:/lib/A/" and "x.skm".
struct SplitPath {
    explicit SplitPath(std::string_view path);
    std::string_view folder, name;
};
