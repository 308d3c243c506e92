#pragma once
// Opens the dialog in which people choose a model (CloudModelDlg.h): by itself while there is none,
// and from the toolbox's main menu. Rooms below reach it by what it offers. Main thread.

#include "core/Timed.h"
#include "engine/frame/Event.h"
#include "standalone/IUpperSides.h"
#include "tools/selecting/IUpperCommands.h"
#include "vrui/PopupDialog.h"
#include "vrui/Sight.h"
#include "vrui/UserSide.h"

class FirstScreen : public IConnectionDialogs, public ICloudModelCmd, public ILocalFileList {
public:
    FirstScreen();
    ~FirstScreen() override;
    FirstScreen(const FirstScreen&) = delete;

    void CloseCloudModelDialog() override;
    void AutoShowCloudModel() override;
    void OpenFirstScreen() override;
    void ShowCloudModelCmd(Controller& ctrl) override;
    void UpdatedLocalFiles() override;

private:
    static DialogPlace BeforeHead();
    void CloudModelEnded(const std::string& why);
    engine::Ref<PopupDialog> opened_by_itself;
    Sight sight; // of that dialog
    Timed::Time closed_for_desktop = Timed::Time::NegativeInfinity;
    uint64_t model_begins = 0, cloud_model_ended = 0;
};
