#include "app/StartupSteps.h"

#include "cloud/CloudRoom.h"
#include "cloud/SerializeVRTools.h"
#include "core/Offered.h"
#include "core/SceneLoader.h"
#include "core/StartupSteps.h"
#include "engine/gpu/Camera.h"
#include "files/ModelFiles.h"
#include "model/Model.h"
#include "render/CustomWarehouse.h"
#include "render/TableauChanger.h"
#include "standalone/StandaloneHandler.h"
#include "tools/framework/ToolDriver.h"
#include "tools/framework/ToolRoom.h"
#include "tools/snapping/SnappingServices.h"

using namespace engine;

namespace {

class StartupSteps : public IStartupSteps {
public:
    Ref<Transform> HeadTransform() override { return Camera::Main()->transform; }

    Ref<SceneObject> InitializeWarehouse() override { return CustomWarehouse::Initialize(); }
    void RegisterPrefabs(Ref<Object> made, const std::string& name) override
    {
        SerializeVRTools::RegisterPrefabs(made, name);
    }
    void RegisterDone() override { SerializeVRTools::RegisterDone(); }
    Ref<Transform> ModelRoot() override { return SceneLoader::Get<Model>()->transform; }
    void ShowOnlyInWarehouse(Ref<SceneObject> static_geometry) override
    {
        static_geometry->Add<TableauChanger>()->tableauxSelection = TableauChanger::Warehouse;
    }

    void InitializeTools() override
    {
        OfferToolRoom();
        OfferSnapping();
        OfferModelFiles();
        OfferLocalEngine();
        OfferCloudRoom();
        ToolDriver::InitializeAfterLoading();
    }
    void EnterWarehouse() override { TableauChanger::UpdateTableau(TableauChanger::Warehouse); }
};
RunState<StartupSteps> steps;

} // namespace

void OfferStartupSteps()
{
    Offer<IStartupSteps>(&*steps);
}
