#pragma once
// Material libraries on this very machine, where the desktop runs, too: the folders that it names
// and all below them. The shared worker reads them.

#include "engine/platform/Files.h"
#include "painting/ISkmReader.h"

class LocalFilesSkmReader : public ISkmReader {
public:
    static void Initialize(const std::vector<std::string>& skm_directories); // where to look

    engine::Task LoadAndWaitDirectoryNames() override;
    std::vector<std::string> GetSkmDirNames() const override;
    std::vector<std::string> GetSkmFiles(int dirindex) const override;
    void TriggerLoadThumbnails(std::vector<std::shared_ptr<PendingLoading>> pending) override;

private:
    std::vector<engine::Path> all_skm_dirs; // that hold materials; each before those inside it
};
