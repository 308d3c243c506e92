// The first screen: the live link on top, four large tabs below it, the open page, and one's name.

#include "cloud/CloudModelDlg.h"
#include "content/cloud/CollabCode.h"
#include "link/ExtraUnityAndroid.h"

using namespace engine;
using namespace parts;

namespace {

constexpr Color CARD{0.985f, 0.99f, 1, 1}, CLOSED_TAB{0.8f, 0.83f, 0.87f, 1};

Ref<RectTransform> AddCard(Ref<RectTransform> rect, Color color)
{
    auto card = rect->object->Add<RoundedPanel>();
    card->color = color;
    card->radius = 14;
    card->raycast_target = false;
    return rect;
}

Ref<Text> AddWords(Ref<RectTransform> parent, std::string name, std::string text, int size,
                   Align align, Color color = TEXT)
{
    auto words = AddText(parent, std::move(name), std::move(text), size, align, color);
    words->raycast_target = false;
    return words;
}

// ── The live link ──

void AddLiveLink(Ref<RectTransform> card, Ref<CloudModelDlg> dialog)
{
    constexpr float BUTTON = 330, CODE = 470;
    constexpr int DIGITS = 112; // the largest of the dialog but for a session's code
    AddCard(card, CARD);
    auto advice =
        AddWords(card, "Advice",
                 "In SketchUp, choose\n'Send to VR on Quest/Pico'\nand type this code:", TEXT_SIZE,
                 Align::MiddleLeft);
    Fill(advice->transform.As<RectTransform>(), GAP, 0, BUTTON + CODE + 2 * GAP, 0);

    dialog->sessionCodeText =
        AddWords(card, "Live Link Code", "", DIGITS, Align::MiddleCenter, MAIN);
    auto code = dialog->sessionCodeText->transform.As<RectTransform>();
    code->SetInset(0, true, BUTTON + GAP, CODE);
    dialog->sessionCodeText->style.bold = true;
    dialog->sessionCodeText->style.wrap = false;

    auto side = AddRect(card, "Link");
    side->SetInset(0, true, GAP, BUTTON - GAP);
    auto button = AddButton(side, "Live Link", "connect");
    AtTop(button->transform.As<RectTransform>(), 26, BUTTON_HEIGHT);
    button->on_click.Bind(dialog, [](CloudModelDlg& d) { d.SBtnClick(); });
    dialog->sessionBtnText = button->words.As<Text>();
    dialog->sessionStateText =
        AddWords(side, "State", "", SMALL_SIZE, Align::MiddleCenter, QUIET_TEXT);
    AtTop(dialog->sessionStateText->transform.As<RectTransform>(), 26 + BUTTON_HEIGHT + 4, 44);
    dialog->sessionStateText->style.wrap = false;
}

// ── Tabs ──

void AddTab(Ref<RectTransform> place, const char* name, Ref<CloudModelDlg> dialog,
            std::function<void(Ref<Button>)> bind)
{
    constexpr float BAR = 10;
    constexpr int LETTERS = 38;
    auto tab = AddButton(place, name, name, ButtonLook::Flat);
    tab->target->color = CLOSED_TAB;
    tab->tints = {
        {{1, 1, 1, 1}, {1.1f, 1.1f, 1.1f, 1}, {0.9f, 0.9f, 0.9f, 1}, {1, 1, 1, 1}, {1, 1, 1, 1}}};
    tab->words_off = {1, 1, 1, 1}; // the open one isn't pressed, but read
    auto words = tab->words.As<Text>();
    words->style.size = LETTERS;
    auto mark = AddRect(tab->transform.As<RectTransform>(), "Open");
    mark->SetSiblingIndex(0); // behind the words
    // It runs into the page below it.
    AddCard(Fill(AddRect(mark, "Face"), 0, -20, 0, 0), CARD);
    auto bar = AtTop(AddRect(mark, "Bar"), 0, BAR, 14, 14)->object->Add<Picture>();
    bar->color = MAIN;
    bar->raycast_target = false;
    bind(tab);
    dialog->pageButtons.push_back(tab);
    dialog->pageMark.push_back(mark->object);
}

void AddTabs(Ref<RectTransform> row, Ref<CloudModelDlg> dialog)
{
    auto columns = Columns<CloudModelDlg::_Pages>(row);
    AddTab(columns[0], "Demo", dialog, [dialog](Ref<Button> tab) {
        tab->on_click.Bind(dialog, [](CloudModelDlg& d) { d.SetCurrentPage(d.Demo); });
    });
    AddTab(columns[1], "My account", dialog, [dialog](Ref<Button> tab) {
        tab->on_click.Bind(dialog, [](CloudModelDlg& d) { d.SetCurrentPage(d.Account); });
    });
    AddTab(columns[2], "Collaborate", dialog, [dialog](Ref<Button> tab) {
        tab->on_click.Bind(dialog, [](CloudModelDlg& d) { d.SetCurrentPage(d.Collaborate); });
    });
    AddTab(columns[3], "On this headset", dialog, [dialog](Ref<Button> tab) {
        tab->on_click.Bind(dialog, [](CloudModelDlg& d) { d.SetCurrentPage(d.OnHeadset); });
    });
}

// ── Pages ──

Ref<ModelLine> AddModelLine(const ScrollList& list, const char* name)
{
    constexpr float HEIGHT = 82;
    constexpr int LETTERS = 36;
    auto line = AddListLine(list, name, HEIGHT);
    auto model = line->object->Add<ModelLine>();
    model->line = line;
    line->words->style.size = LETTERS;
    model->cached = AddWords(line->transform.As<RectTransform>(), "Cached", "", SMALL_SIZE,
                             Align::MiddleRight, QUIET_TEXT);
    Fill(model->cached->transform.As<RectTransform>(), GAP, 0, GAP, 0);
    model->cached->style.wrap = false;
    return model;
}

void AddList(Ref<RectTransform> page, Ref<CloudModelDlg> dialog)
{
    dialog->listPlace = AddRect(page, "List");
    auto list = AddScrollList(dialog->listPlace, "Models");
    dialog->listView = list.view;
    dialog->list = list.lines;
    dialog->modelDescPrefab = AddModelLine(list, "Model");
    dialog->accountDescPrefab = AddModelLine(list, "Account");
    auto& account = dialog->accountDescPrefab;
    account->knob = AddKnob(account->transform.As<RectTransform>(), "Knob");
    account->line->words->style.bold = true;
    dialog->emptyText =
        AddWords(dialog->listPlace, "Empty", "", TITLE_SIZE, Align::MiddleCenter, QUIET_TEXT);
}

void AddPairing(Ref<RectTransform> page, Ref<CloudModelDlg> dialog)
{
    constexpr int CODE = 130;
    dialog->shortCodePanel = page->object;
    dialog->shortCodeAdvice =
        AddWords(page, "Advice",
                 "To see the models of your account here, log in to it on the web\nand add this "
                 "headset with the code",
                 TITLE_SIZE, Align::MiddleCenter);
    AtTop(dialog->shortCodeAdvice->transform.As<RectTransform>(), 20, 110);
    dialog->shortCodeText = AddWords(page, "Pairing Code", "", CODE, Align::MiddleCenter, MAIN);
    AtTop(dialog->shortCodeText->transform.As<RectTransform>(), 150, 170);
    dialog->shortCodeText->style.bold = true;
    dialog->shortCodeText->style.rich = false;
    auto [left, right] =
        Columns<2>(AtBottom(AddRect(page, "Buttons"), 10, BUTTON_HEIGHT, 260, 260));
    AddButton(left, "Refresh", "refresh")->on_click.Bind(dialog, [](CloudModelDlg& d) {
        d.RefreshClicked();
    });
    AddButton(right, "More Info 1", "more info...")->on_click.Bind(dialog, [](CloudModelDlg& d) {
        d.ClickMoreInfo1();
    });
}

void AddFilesHeader(Ref<RectTransform> header, Ref<CloudModelDlg> dialog)
{
    auto files = dialog->localFilesPanel = header->object->Add<LocalFiles>();
    auto button = AddButton(header, "Knob", "new file, order, units  ⋯");
    button->transform.As<RectTransform>()->SetInset(0, false, 0, 520);
    button->on_click.Bind(files, [](LocalFiles& f) { f.ShowMenuFixedKnob(); });
}

// ── Name and hands ──

Ref<Text> AddSetting(Ref<RectTransform> row, const char* name, const char* label,
                     Ref<ButtonWithTransition>& button)
{
    constexpr float LABEL = 290, BUTTON = 220;
    auto title = AddWords(row, "Label", label, SMALL_SIZE, Align::MiddleLeft, QUIET_TEXT);
    title->transform.As<RectTransform>()->SetInset(0, false, GAP, LABEL);
    auto value = AddWords(row, name, "", TEXT_SIZE, Align::MiddleLeft);
    Fill(value->transform.As<RectTransform>(), GAP + LABEL, 0, BUTTON + GAP, 0);
    value->style.wrap = value->style.rich = false;
    value->style.dots = true;
    button = AddButton(row, std::string("Change ") + name, "change...");
    button->transform.As<RectTransform>()->SetInset(0, true, 0, BUTTON);
    return value;
}

} // namespace

static const bool FIRST_SCREEN = AddDialog("Dialogs/CloudModelDlg");

ENGINE_TEMPLATE("Dialogs/CloudModelDlg", [](SceneObject& root) {
    constexpr float LINK = 172, TAB = 96, SETTING = 66, HELP = 230, STATUS = 60;
    constexpr float SETTINGS = 2 * SETTING + BETWEEN_ROWS, INSET = 25;
    auto canvas = BeginDialog(root, {1500, 1190});
    AddCloseButton(AddTitleBar(canvas, "Quorvane: what would you like to see?"));
    auto dialog = root.Add<CloudModelDlg>();
    auto page = Page(canvas);
    AddLiveLink(AtTop(AddRect(page, "Live Link"), 0, LINK), dialog);

    auto card = AddCard(Fill(AddRect(page, "Page"), 0, SETTINGS + GAP, 0, LINK + GAP + TAB), CARD);
    AddTabs(AtTop(AddRect(page, "Tabs"), LINK + GAP, TAB), dialog);
    dialog->statusBarText = AddWords(card, "Status", "", TEXT_SIZE, Align::MiddleLeft, QUIET_TEXT);
    AtTop(dialog->statusBarText->transform.As<RectTransform>(), 10, STATUS, INSET, HELP + INSET);
    dialog->statusBarText->style.rich = dialog->statusBarText->style.wrap = false;
    dialog->statusBarText->style.dots = true;

    auto body = [&](const char* name) {
        return Fill(AddRect(card, name), INSET, INSET, INSET, STATUS + 14);
    };
    AddList(body("Lists"), dialog);
    AddPairing(body("Pairing"), dialog);
    dialog->collabCodePanel = AddCollabCode(body("Session"));
    auto help = AddButton(dialog->collabCodePanel->transform.As<RectTransform>(), "More Info 2",
                          "more info...");
    help->on_click.Bind(dialog, [](CloudModelDlg& d) { d.ClickMoreInfo2(); });
    AtTop(help->transform.As<RectTransform>(), -STATUS - 4, STATUS)->SetInset(0, true, 0, HELP);
    AddFilesHeader(AtTop(AddRect(body("Files Page"), "Files Header"), 0, dialog->headerHeight - 10),
                   dialog);

    auto settings = AtBottom(AddRect(page, "Settings"), 0, SETTINGS);
    Ref<ButtonWithTransition> change;
    dialog->customUserNameText =
        AddSetting(AtTop(AddRect(settings, "Row"), 0, SETTING), "Name", "Others read:", change);
    change->on_click.Bind(dialog, [](CloudModelDlg& d) { d.SetNameClick(); });
    dialog->handTrackingEnableText = AddSetting(AtBottom(AddRect(settings, "Row"), 0, SETTING),
                                                "Gestures", "Bare hands can:", change);
    change->on_click.Bind(dialog, [](CloudModelDlg& d) { d.HandTrackingBtnClick(); });
})

ENGINE_AFTER_TEMPLATES([] {
    Resource<ExtraUnityAndroid>("ExtraUnityAndroid")->cloudOpenCmdPrefab =
        Resource<SceneObject>("Selecting/Main Menu");
})
