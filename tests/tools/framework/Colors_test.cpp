// What the parts of a controller look like, and icons that turn grey.

#include <gmock/gmock.h>

#include "core/RunTest.h"
#include "tools/framework/CustomizeController.h"
#include "tools/framework/ToolSelectionUI.h"
#include "vrui/TestManager.h"

using namespace engine;

namespace {

class Vive : public TestManager {
    ControllerModel GetControllerModel(Controller&) const override
    {
        return ControllerModel::HTCVive;
    }
};

class Colors : public RunTest {
protected:
    Colors()
    {
        Pelmora::_UseManager(std::make_unique<Vive>());
        toolbox = SceneObject::Create("Toolbox")->Add<ToolSelectionUI>();
        SceneLoader::Register(toolbox);
        hand = Pelmora::GetControllers().at(1);
        auto model = SceneObject::Create("Model", hand->transform);
        auto plain = Material::Create(Resource<Shader>("Lit"));
        for (const char* part : {"body", "button", "trackpad", "lgrip"}) {
            auto object = SceneObject::Create(part, model->transform);
            object->Add<MeshRenderer>()->materials = {plain};
            parts[part] = object->Get<Renderer>();
        }
        colors = Resource<CustomizeController>("CustomizeController");
        Step();
        Step(); // a first tracked frame is not ready
    }
    ~Colors() override { DestroyNow(toolbox->object); }
    void Step()
    {
        Frame::Step(1.0 / 64);
        Pelmora::_OnNewPosesApplied();
        colors->UpdateMaterialsOnController(*hand);
    }
    Ref<Material> Of(const char* part) { return parts.at(part)->materials.at(0); }

    Ref<ToolSelectionUI> toolbox;
    Ref<Controller> hand;
    std::map<std::string, Ref<Renderer>> parts;
    Ref<CustomizeController> colors;
};

} // namespace

TEST_F(Colors, TellWhatTheButtonsDo)
{
    const Ref<Material> custom = Of("body");
    ASSERT_EQ(custom->name, "viveCustomMaterial");
    EXPECT_EQ(Of("lgrip"), colors->trackpadDefaultMaterial);
    const std::pair<ETouchpadHighlight, Ref<Material>> touchpads[] = {
        {ETouchpadHighlight::Cancel, colors->cancelButtonMaterial},
        {ETouchpadHighlight::TypingAB, colors->typingButtonMaterial},
        {ETouchpadHighlight::MenuIconLeftRight, colors->trackpadLeftRightMaterial},
        {CustomizeController::ColorHighlight(255, 0, 0), colors->trackpadColorPaletteMaterial},
        {ETouchpadHighlight::Plain, custom}};
    for (const auto& [highlight, expected] : touchpads) {
        colors->SetTouchpadHighlight(*hand, highlight);
        Step();
        EXPECT_EQ(Of("trackpad"), expected) << int(highlight);
    }
    toolbox->SetUpdateEventSuspended(true); // a dialog is open: nearly nothing shows
    Step();
    EXPECT_EQ(Of("lgrip"), custom);

    colors->SetControllersColor({1, 0.5f, 0, 1}, "Ada");
    EXPECT_EQ(custom->Get<Color>("_Color")->r, 1);
    EXPECT_EQ(custom->Get<Color>("_BackColor")->r, 0.25f);
    EXPECT_EQ(colors->MyUserName(), "Ada");
}

TEST_F(Colors, GreyThingsGetBackTheVeryMaterialsTheyHad)
{
    auto object = SceneObject::Create("Icon");
    auto red = Material::Create(Resource<Shader>("Lit"));
    red->Set("_Color", Color{1, 0, 0, 1});
    const auto renderer = object->Add<MeshRenderer>();
    renderer->materials = {red, red};
    for (int i = 0; i < 2; ++i)
        ColorizePointer::SetGrayedOutMaterials(object, true);
    EXPECT_NEAR(renderer->materials[0]->Get<Color>("_Color")->r, 0.6f, 1e-6f);
    EXPECT_EQ(renderer->materials[0], renderer->materials[1]);
    ColorizePointer::SetGrayedOutMaterials(object, false);
    EXPECT_EQ(renderer->materials, (std::vector<Ref<Material>>{red, red}));
}
