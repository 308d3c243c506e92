// Until there is a room for model files: gives names, and neither opens nor saves.

#include "core/NotYet.h"

#include "core/Offered.h"
#include "engine/platform/Files.h"
#include "standalone/NotYet.h"

namespace {

class NoFiles : public IModelFiles {
public:
    std::optional<std::string> TryGetNextFreeFileName(const std::string& base) override
    {
        NotYet("choosing a name that no model file has");
        return (engine::DocumentsFolder() / ((base.empty() ? "Untitled" : base) + " 1.quorvane"))
            .string();
    }
    void Open(const std::string& path, std::function<void()>) override
    {
        NotYet("opening the model file " + path);
    }
    void Th_Save(const std::shared_ptr<Geometry>&, const std::string& path) override
    {
        NotYet("saving a model in a file");
        throw std::runtime_error("model files can't be written yet");
    }
};

} // namespace

IModelFiles& ModelFiles()
{
    static NoFiles none;
    auto offered = Offered<IModelFiles>();
    return offered ? *offered : none;
}
