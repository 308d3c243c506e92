#include "cloud/FirstScreen.h"

#include "cloud/CloudModelDlg.h"
#include "core/Offered.h"
#include "core/SceneLoader.h"
#include "link/NetworkConn.h"
#include "vrui/MessageBoxDialog.h"
#include "vrui/PopupDialogCanvas.h"

using namespace engine;

FirstScreen::FirstScreen()
{
    Offer<IConnectionDialogs>(this);
    Offer<ICloudModelCmd>(this);
    Offer<ILocalFileList>(this);
    model_begins = Model::Begins().Add([this] {
        if (auto dialog = std::exchange(opened_by_itself, nullptr))
            dialog->DoCloseDialog();
    });
    cloud_model_ended = CloudIdentity::CloudModelEnded().Add(
        [this](const std::string& why) { CloudModelEnded(why); });
}
FirstScreen::~FirstScreen()
{
    TakeBack<IConnectionDialogs>(this);
    TakeBack<ICloudModelCmd>(this);
    TakeBack<ILocalFileList>(this);
    Model::Begins().Remove(model_begins);
    CloudIdentity::CloudModelEnded().Remove(cloud_model_ended);
}

void FirstScreen::CloseCloudModelDialog()
{
    closed_for_desktop = Timed::time();
    PopupDialogsContainer::CloseDialog<CloudModelDlg>();
}

DialogPlace FirstScreen::BeforeHead()
{
    // Metres. It is taller than a message box, and leaves those in front of it free.
    constexpr float HIGHER = 0.06f, BEHIND_BOXES = 0.06f;
    const auto place = MessageBoxDialog::BeforeHead()->transform;
    place->SetPosition(place->Position() + Vector3(0, HIGHER, 0));
    return {.move_closer = -BEHIND_BOXES, .in_front_of = place};
}

// Called twice a second while there is no model.
void FirstScreen::AutoShowCloudModel()
{
    constexpr float PATIENCE = 5; // seconds for a desktop that has connected to send its model
    if (opened_by_itself &&
        sight.IsLost({.center = opened_by_itself->Canvas()->transform->Position()},
                     PopupDialog::REACH))
        opened_by_itself->MovePanelToInitialPosition(BeforeHead());
    const bool model_comes = SceneLoader::Get<NetworkConn>()->IsConnectedForEdits() &&
                             Timed::time() - closed_for_desktop < PATIENCE;
    const bool joins_session = bool(Offered<ICodePanel>());
    if (CloudModelDlg::Current() || CloudIdentity::LoadingModelStarted() || model_comes ||
        joins_session)
        return;
    auto dialog = CloudModelDlg::Open(BeforeHead());
    sight = {};
    for (auto& button : dialog->object->Below<Button>(true))
        if (button->object->name == "Close")
            button->object->SetActive(false); // there is nothing behind it
    opened_by_itself = dialog->object->Get<PopupDialog>();
}

void FirstScreen::OpenFirstScreen()
{
    constexpr float AHEAD = 0.6f; // metres
    CloudModelDlg::Open({.move_closer = -AHEAD, .in_front_of = Camera::Main()->transform});
}

void FirstScreen::ShowCloudModelCmd(Controller& ctrl)
{
    CloudModelDlg::Open({.ctrl = &ctrl});
}

void FirstScreen::UpdatedLocalFiles()
{
    SceneLoader::OneShotEvent([] {
        auto dialog = CloudModelDlg::Current();
        if (dialog && dialog->CurrentPage() == CloudModelDlg::OnHeadset)
            dialog->RefreshDialog();
    });
}

void FirstScreen::CloudModelEnded(const std::string& why)
{
    if (SceneLoader::Get<Model>()->geometry)
        return;
    AutoShowCloudModel();
    if (auto dialog = CloudModelDlg::Current(); dialog && !why.empty())
        dialog->ShowStatus(why);
}
