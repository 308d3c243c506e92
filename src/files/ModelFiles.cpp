#include "files/ModelFiles.h"

#include "core/Offered.h"
#include "files/FileLoader.h"
#include "files/FileOpenDialog.h"
#include "files/FileSaver.h"
#include "files/OpenModelDialog.h"
#include "link/InboundCommands.h"
#include "standalone/IUpperSides.h"

namespace {

class ModelFiles : public IModelFiles {
public:
    std::optional<std::string> TryGetNextFreeFileName(const std::string& base) override
    {
        const auto path = OpenModelDialog::TryGetNextFreeFileName(base);
        return path ? std::optional(path->string()) : std::nullopt;
    }
    void Open(const std::string& path, std::function<void()> done) override
    {
        FileLoader::OpenFile(path, std::move(done));
    }
    void Th_Save(const std::shared_ptr<Geometry>& geometry, const std::string& path) override
    {
        FileSaver(geometry).Th_SaveFile(path);
    }
};
RunState<ModelFiles> model_files;

} // namespace

void OfferModelFiles()
{
    Offer<IModelFiles>(&*model_files);
    InboundCommands::Fill("list_files",
                          [](const Inbound& in) { FileOpenDialog::CommandListFiles(in.record); });
}
