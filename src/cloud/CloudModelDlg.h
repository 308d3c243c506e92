#pragma once
// The first screen: people choose what to look at. One page lists demo models, one those of their
// account, one takes the code of a session, one lists the files on this headset. Above them stands
// the code by which a desktop far away finds the headset.
//
// What it shows belongs to CloudIdentity and lives on when the dialog closes. FirstScreen opens it.
// Main thread.

#include <array>
#include <optional>
#include <string>
#include <vector>

#include "cloud/CloudIdentity.h"
#include "cloud/CollabCode.h"
#include "cloud/LocalFiles.h"
#include "core/Timed.h"
#include "vrui/ListLine.h"
#include "vrui/MaskVerticalLazyList.h"
#include "vrui/PageDlg.h"
#include "vrui/PopupDialogsContainer.h"

class ModelLine : public engine::Component { // of a list: a model, or the account
public:
    engine::Ref<ListLine> line;
    engine::Ref<engine::Text> cached; // the small text at its right
    engine::Ref<Knob> knob;           // of the account's line alone
};

class CloudModelDlg : public PopulationDlg {
public:
    enum Page { Demo, Account, Collaborate, OnHeadset, _Pages };

    // In place of an open one.
    static engine::Ref<CloudModelDlg> Open(const DialogPlace& place);
    static engine::Ref<CloudModelDlg> Current(); // none: it is closed

    // ── Set in the template ──
    engine::Ref<engine::Text> statusBarText, sessionCodeText, sessionBtnText, sessionStateText,
        customUserNameText, handTrackingEnableText, emptyText;
    std::vector<engine::Ref<engine::Button>> pageButtons;   // by Page
    std::vector<engine::Ref<engine::SceneObject>> pageMark; // of the page that shows
    engine::Ref<engine::RectTransform> listPlace;
    engine::Ref<engine::ScrollView> listView;
    engine::Ref<MaskVerticalLazyList> list;
    engine::Ref<ModelLine> modelDescPrefab, accountDescPrefab;
    engine::Ref<engine::SceneObject> shortCodePanel; // the pairing panel
    engine::Ref<engine::Text> shortCodeText, shortCodeAdvice;
    engine::Ref<CollabCode> collabCodePanel;
    engine::Ref<LocalFiles> localFilesPanel;
    float headerHeight = 80; // of the panel above the files

    // ── Pages ──
    void SetCurrentPage(int page_num);
    int CurrentPage() const { return current_page; }
    void RefreshDialog();
    void ShowStatus(const std::string& text); // until the page is built again

    // ── Buttons; bound in the template ──
    void SBtnClick();
    void RefreshClicked();
    void ClickMoreInfo1();
    void ClickMoreInfo2();
    void SetNameClick();
    void HandTrackingBtnClick();

    void UpdateHandTrackingFeatures();

    void OnFrame() override;
    void OnDestroyed() override;

private:
    void Begin();
    void Listen();
    void RefreshStatusBar();
    void RefreshSessionBtn();
    static std::string NameForOthers();
    void UpdateCustomUserName();
    void ShowMoreInfo(const std::string& title, const std::string& text);

    void AddAccountLine(const std::string& name);
    void AddModels(const std::vector<ModelDesc>& models);
    void AddFiles();
    void FillLine(ModelLine& line, int index, const std::string& name, const std::string& small,
                  std::function<void()> click);
    void ClickOpenCloudModel(const ModelDesc& model, bool confirmed);

    void ShowMenu(); // of the account
    void DisconnectNowFromAccount();
    void ShowShortCode();
    // Each task knows its own number: a request that a newer one has replaced says nothing.
    static engine::Task DoFetchShortCode(engine::Ref<CloudModelDlg> dialog, int request);
    static engine::Task DoDisconnect(engine::Ref<CloudModelDlg> dialog);

    int current_page = Demo; // maybe another number, as it was stored: then nothing shows
    std::string short_code;  // for the account; empty: none known
    Timed::Time short_code_expiry = Timed::Time::NegativeInfinity;
    int last_request = 0;
    bool is_fetching = false; // the last request
    std::array<uint64_t, 3> listeners{};
};
BOOST_DESCRIBE_STRUCT(ModelLine, (engine::Component), (line, cached, knob))
BOOST_DESCRIBE_STRUCT(CloudModelDlg, (PopulationDlg),
                      (statusBarText, sessionCodeText, sessionBtnText, sessionStateText,
                       customUserNameText, handTrackingEnableText, emptyText, pageButtons, pageMark,
                       listPlace, listView, list, modelDescPrefab, accountDescPrefab,
                       shortCodePanel, shortCodeText, shortCodeAdvice, collabCodePanel,
                       localFilesPanel, headerHeight))
